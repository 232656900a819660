#include "registration/autolog/card/card.h"

#include <QBuffer>
#include <array>

#include "platform/bytes.h"
#include "platform/text.h"
#include "qxadc/device_type.h"

namespace qelora::autolog {
namespace {

using namespace std::chrono_literals;
using qxadc::CardCommand;
using qxadc::CommandCode;
using qxadc::kPayloadBytes;

/// The time that a recorder needs for its directory, and for a block.
constexpr auto kListingTime = 200ms;
constexpr auto kBlockTime = 1ms;
constexpr int kFormatPolls = 60;
/// Far more than any configuration file, and than what a link holds of an abandoned download.
constexpr qint64 kLargestSmallFile = 1 << 20;
constexpr int kMostStaleReplies = 1 << 16;

CardCommand FileCommand(CommandCode code, const QString& name) {
  std::array<char, kPayloadBytes> field;
  platform::WriteField(field, name);
  return qxadc::Pack(code, 0, field);
}

QString WithErrorCode(const QString& text, int code) {
  return code > 0 ? text + QString(" Error = %1").arg(code) : text;
}

/// 0 for a size that no card has.
std::int64_t CapacityKilobytes(const CardCommand& reply) {
  const std::int64_t sectors = std::int64_t{qxadc::Unpack<std::uint32_t>(reply)} - qxadc::kReservedSectors;
  return reply.length == 0 || sectors < 10 || sectors > 130'000'000 ? 0 : sectors / 2;
}

/// The first reply to a command. Blocks of a download that was given up may come before it.
int ReceiveAnswer(CommandPort& port, CardCommand& reply) {
  int code = port.ReceiveCommand(reply);
  for (int stale = 0; code == 0 && reply.code == CommandCode::kFileDataReply && stale < kMostStaleReplies; ++stale) {
    const bool was_last = reply.length == 0;
    code = port.ReceiveCommand(reply);
    if (code == 0 && was_last) code = port.ReceiveCommand(reply);
  }
  return code;
}

}  // namespace

QString SendFailure(int code) {
  return WithErrorCode("Function QxSendCommand().", code);
}

QString ReceiveFailure(int code) {
  return WithErrorCode("Function QxReceiveCommand().", code);
}

std::optional<CardListing> Card::ListCard() {
  if (!Send({CommandCode::kListCard})) return std::nullopt;
  clock_.SleepFor(kListingTime);
  CardCommand head;
  int code = ReceiveAnswer(port_, head);
  if (code == 0 && head.code != CommandCode::kListCard) code = port_.ReceiveCommand(head);
  if (code != 0) {
    report_(ReceiveFailure(code));
    return std::nullopt;
  }

  using enum qxadc::CardStatus;
  CardListing listing{.capacity_kb = CapacityKilobytes(head)};
  const auto status = static_cast<qxadc::CardStatus>(head.status);
  if (listing.capacity_kb == 0 && (status == kAbsent || status == kUnformatted)) return CardListing{status};
  if (head.length < 0 || head.length > qxadc::kMostDirectoryBytes) {
    report_("Регистратор сообщил недопустимый размер каталога");
    return std::nullopt;
  }
  QByteArray directory;
  while (directory.size() < head.length) {
    const auto block = Receive();
    if (!block) return std::nullopt;
    directory.append(platform::BytesOf(block->payload));
  }
  listing.files = ParseDirectory(port_.Type(), directory.left(head.length));
  return listing;
}

bool Card::SendCardRefresh() {
  CardCommand unused;
  if (!Send({CommandCode::kRefreshCard})) return false;
  ReceiveAnswer(port_, unused);
  return true;
}

bool Card::FormatCard() {
  if (!Send({CommandCode::kFormatCard})) return false;
  for (int poll = 0; poll < kFormatPolls; ++poll) {
    clock_.SleepFor(1s);
    if (ExchangeQuietly({CommandCode::kPoll})) break;
  }
  return true;
}

bool Card::DeleteCardFile(const QString& name) {
  CardCommand unused;
  if (!Send(FileCommand(CommandCode::kDeleteFile, name))) return false;
  ReceiveAnswer(port_, unused);
  return true;
}

bool Card::UploadCardFile(QIODevice& source, const QString& name, const Progress& progress) {
  const auto created = Exchange(FileCommand(CommandCode::kCreateFile, name));
  if (!created) return false;
  if (created->status != 0) {
    report_("Не удалось создать на карте памяти файл " + name);
    return false;
  }
  bool is_whole = true;
  while (is_whole) {
    CardCommand block{CommandCode::kFileData};
    block.length = source.read(reinterpret_cast<char*>(block.payload), kPayloadBytes);
    if (block.length == 0) break;
    if (block.length < 0) report_("Не удалось прочитать файл " + name);
    if (block.length > 0 && !Send(block)) return false;
    clock_.SleepFor(kBlockTime);
    is_whole = block.length > 0 && (!progress || progress(block.length));
  }
  if (is_whole) return Exchange({CommandCode::kCloseFile}).has_value();
  // A part of a file must not pass for the file.
  if (ExchangeQuietly({CommandCode::kCloseFile})) ExchangeQuietly(FileCommand(CommandCode::kDeleteFile, name));
  return false;
}

bool Card::UploadCardFile(QByteArray bytes, const QString& name) {
  QBuffer source(&bytes);
  source.open(QIODevice::ReadOnly);
  return UploadCardFile(source, name);
}

Card::Opening Card::OpenCardFile(const QString& name) {
  const auto reply = Exchange(FileCommand(CommandCode::kReadFile, name));
  return !reply ? Opening::kFailed : reply->status == 0 ? Opening::kOpen : Opening::kRefused;
}

bool Card::ReceiveCardFile(const CardFileEntry& entry, QIODevice& target, const Progress& progress) {
  const auto fail = [&](const QString& reason) {
    report_("Файл " + entry.name + " не скопирован: " + reason);
    return false;
  };
  std::int64_t received = 0;
  bool is_written = true;
  while (true) {
    const auto block = Receive();
    if (!block) return false;
    const bool is_data = block->code == CommandCode::kFileDataReply;
    if (!is_data && block->code != CommandCode::kReadFile) return fail("передача прервана");
    const int count = is_data ? block->length : 0;
    if (count < 0 || count > kPayloadBytes) return fail("недопустимая длина блока");
    if (is_data && count == 0) break;
    // After a failed write the rest is still fetched, so that the recorder is ready for the next command.
    is_written = is_written && target.write(reinterpret_cast<const char*>(block->payload), count) == count;
    received += count;
    if (progress && !progress(count)) return false;
  }
  if (!Receive()) return false;
  if (!is_written) return fail(target.errorString());
  return received >= entry.bytes || fail("передача прервана");
}

Card::SmallFile Card::DownloadCardFile(const QString& name) {
  const Opening opening = OpenCardFile(name);
  if (opening != Opening::kOpen) return {.is_failed = opening == Opening::kFailed};
  QBuffer target;
  target.open(QIODevice::WriteOnly);
  const auto is_small = [&](int) {
    if (target.size() > kLargestSmallFile) report_("Файл " + name + " слишком велик");
    return target.size() <= kLargestSmallFile;
  };
  if (!ReceiveCardFile({name}, target, is_small)) return {.is_failed = true};
  return {.bytes = target.data()};
}

QDateTime Card::ReadRecorderClock() {
  return ClockOf(ExchangeQuietly(qxadc::MakeGetClockCommand()));
}

QDateTime Card::SetRecorderClock() {
  const std::time_t now_s = std::chrono::system_clock::to_time_t(clock_.WallNow());
  std::tm now{};
  (port_.Type() == qxadc::kTypeNerva ? ::localtime_r : ::gmtime_r)(&now_s, &now);
  CardCommand reply;
  const bool is_set = Send(qxadc::MakeSetClockCommand(now)) && ReceiveAnswer(port_, reply) == 0;
  return is_set ? ClockOf(reply) : QDateTime();
}

std::optional<qxadc::ConfigBlock> Card::ReadConfigBlock() {
  const auto reply = ExchangeQuietly(qxadc::MakeDescribeDeviceCommand());
  return reply && reply->status == 0 ? std::optional(qxadc::Unpack<qxadc::ConfigBlock>(*reply)) : std::nullopt;
}

bool Card::WriteConfigBlock(const qxadc::ConfigBlock& block) {
  const auto reply = ExchangeQuietly(qxadc::Pack(CommandCode::kWriteConfigBlock, 0, block));
  return reply && reply->status == 0;
}

std::optional<qxadc::SensorRecord> Card::ReadSensorRecord(qxadc::SensorSelection place) {
  const auto reply = ExchangeQuietly(qxadc::MakeDescribeChannelCommand(place));
  return reply && reply->status == 0 ? std::optional(qxadc::Unpack<qxadc::SensorRecord>(*reply)) : std::nullopt;
}

bool Card::WriteSensorRecord(qxadc::SensorSelection place, const qxadc::SensorRecord& record) {
  return ExchangeQuietly(qxadc::Pack(CommandCode::kWriteSensorRecord, 0, qxadc::PlacedSensorRecord{place, record}))
      .has_value();
}

bool Card::Send(const CardCommand& command) {
  const int code = port_.SendCommand(command);
  if (code != 0) report_(SendFailure(code));
  return code == 0;
}

std::optional<CardCommand> Card::Receive() {
  CardCommand reply;
  const int code = port_.ReceiveCommand(reply);
  if (code != 0) report_(ReceiveFailure(code));
  return code == 0 ? std::optional(reply) : std::nullopt;
}

std::optional<CardCommand> Card::Exchange(const CardCommand& command) {
  if (!Send(command)) return std::nullopt;
  CardCommand reply;
  const int code = ReceiveAnswer(port_, reply);
  if (code != 0) report_(ReceiveFailure(code));
  return code == 0 ? std::optional(reply) : std::nullopt;
}

std::optional<CardCommand> Card::ExchangeQuietly(const CardCommand& command) {
  CardCommand reply;
  return port_.SendCommand(command) == 0 && ReceiveAnswer(port_, reply) == 0 ? std::optional(reply) : std::nullopt;
}

QDateTime Card::ClockOf(const std::optional<CardCommand>& reply) const {
  if (!reply) return {};
  if (port_.Type() == qxadc::kTypeOltra) return QDateTime::currentDateTime();
  // The upper bits of these fields are not the date's.
  constexpr int kEpochYear = 80;
  std::tm time = qxadc::ReadGetClockReply(*reply);
  time.tm_mday &= 0x3F;
  time.tm_mon = ((time.tm_mon + 1) & 0xF) - 1;
  time.tm_year = ((time.tm_year - kEpochYear) & 0xFF) + kEpochYear;
  return FromRecorderTime(port_.Type(), time);
}

}  // namespace qelora::autolog
