#include "registration/autolog/card/card.h"

#include <QBuffer>
#include <array>

#include "platform/bytes.h"
#include "platform/files.h"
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
  // Its status is that of the card.
  if (Judge(code, head, Reports::kFailures) == Answer::kNone) return std::nullopt;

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
    CardCommand block;
    const Answer answer = TakeNext(block);
    if (answer == Answer::kRefused) report_("Регистратор не смог прочитать каталог карты памяти");
    if (answer != Answer::kDone) return std::nullopt;
    directory.append(platform::BytesOf(block.payload));
  }
  listing.files = ParseDirectory(port_.Type(), directory.left(head.length));
  return listing;
}

Card::Answer Card::SendCardRefresh() {
  return Ask({CommandCode::kRefreshCard});
}

bool Card::FormatCard() {
  if (!Send({CommandCode::kFormatCard})) return false;
  for (int poll = 0; poll < kFormatPolls; ++poll) {
    clock_.SleepFor(1s);
    if (Ask({CommandCode::kPoll}, Reports::kNothing) != Answer::kNone) break;
  }
  return true;
}

Card::Answer Card::DeleteCardFile(const QString& name) {
  return Ask(FileCommand(CommandCode::kDeleteFile, name));
}

bool Card::UploadCardFile(QIODevice& source, const QString& name, const Progress& progress) {
  const Answer created = Ask(FileCommand(CommandCode::kCreateFile, name));
  if (created == Answer::kRefused) report_("Не удалось создать на карте памяти файл " + name);
  if (created != Answer::kDone) return false;
  bool is_whole = true;
  while (is_whole) {
    CardCommand block{CommandCode::kFileData};
    block.length = source.read(reinterpret_cast<char*>(block.payload), kPayloadBytes);
    if (block.length == 0) break;
    if (block.length < 0) report_("Не удалось прочитать файл " + name + ": " + source.errorString());
    if (block.length > 0 && !Send(block)) return false;
    clock_.SleepFor(kBlockTime);
    is_whole = block.length > 0 && (!progress || progress(block.length));
  }
  const Answer closed = Ask({CommandCode::kCloseFile}, is_whole ? Reports::kFailures : Reports::kNothing);
  if (is_whole && closed == Answer::kDone) return true;
  if (is_whole && closed == Answer::kRefused) {
    report_("Файл " + name + " не записан: на карте памяти нет места, или она повреждена");
  }
  // A part of a file must not pass for the file.
  if (closed != Answer::kNone) Ask(FileCommand(CommandCode::kDeleteFile, name), Reports::kNothing);
  return false;
}

bool Card::UploadCardFile(QByteArray bytes, const QString& name) {
  QBuffer source(&bytes);
  source.open(QIODevice::ReadOnly);
  return UploadCardFile(source, name);
}

Card::Answer Card::OpenCardFile(const QString& name) {
  return Ask(FileCommand(CommandCode::kReadFile, name));
}

bool Card::ReceiveCardFile(const CardFileEntry& entry, QIODevice& target, const Progress& progress) {
  constexpr qsizetype kWriteBytes = 1 << 16;
  const auto fail = [&](const QString& reason) {
    report_("Файл " + entry.name + " не скопирован: " + reason);
    return false;
  };
  std::int64_t received = 0;
  QByteArray unwritten;
  bool is_written = true;
  // After a failed write the rest is still fetched, so that the recorder is ready for the next command.
  const auto write = [&] {
    is_written = is_written && platform::WriteAll(target, unwritten);
    unwritten.clear();
  };
  while (true) {
    CardCommand block;
    const Answer answer = TakeNext(block);
    if (answer == Answer::kNone) return false;
    const bool is_data = block.code == CommandCode::kFileDataReply;
    if (!is_data && block.code != CommandCode::kReadFile) return fail("передача прервана");
    if (is_data && answer == Answer::kRefused) return fail("ошибка чтения карты памяти");
    const int count = is_data ? block.length : 0;
    if (count < 0 || count > kPayloadBytes) return fail("недопустимая длина блока");
    if (is_data && count == 0) break;
    unwritten.append(reinterpret_cast<const char*>(block.payload), count);
    if (unwritten.size() >= kWriteBytes) write();
    received += count;
    if (progress && !progress(count)) return false;
  }
  write();
  CardCommand last;
  const Answer closed = TakeNext(last);
  if (closed == Answer::kNone) return false;
  if (!is_written) return fail(target.errorString());
  if (closed == Answer::kRefused) return fail("ошибка чтения карты памяти");
  return received >= entry.bytes || fail("передача прервана");
}

Card::SmallFile Card::DownloadCardFile(const QString& name) {
  const Answer answer = OpenCardFile(name);
  if (answer != Answer::kDone) return {.is_failed = answer == Answer::kNone};
  QBuffer target;
  target.open(QIODevice::WriteOnly);
  const auto is_small = [&, received = qint64{0}](int count) mutable {
    received += count;
    if (received > kLargestSmallFile) report_("Файл " + name + " слишком велик");
    return received <= kLargestSmallFile;
  };
  if (!ReceiveCardFile({name}, target, is_small)) return {.is_failed = true};
  return {.bytes = target.data()};
}

QDateTime Card::ReadRecorderClock() {
  CardCommand reply;
  const bool is_read = Ask(qxadc::MakeGetClockCommand(), reply, Reports::kNothing) == Answer::kDone;
  return is_read ? ClockOf(reply) : QDateTime();
}

QDateTime Card::SetRecorderClock() {
  const std::time_t now_s = std::chrono::system_clock::to_time_t(clock_.WallNow());
  std::tm now{};
  (port_.Type() == qxadc::kTypeNerva ? ::localtime_r : ::gmtime_r)(&now_s, &now);
  CardCommand reply;
  const Answer answer = Ask(qxadc::MakeSetClockCommand(now), reply);
  if (answer == Answer::kRefused) report_("Регистратор не принял время");
  return answer == Answer::kDone ? ClockOf(reply) : QDateTime();
}

std::optional<qxadc::ConfigBlock> Card::ReadConfigBlock() {
  CardCommand reply;
  const bool is_read = Ask(qxadc::MakeDescribeDeviceCommand(), reply, Reports::kNothing) == Answer::kDone;
  return is_read ? std::optional(qxadc::Unpack<qxadc::ConfigBlock>(reply)) : std::nullopt;
}

bool Card::WriteConfigBlock(const qxadc::ConfigBlock& block) {
  return Ask(qxadc::Pack(CommandCode::kWriteConfigBlock, 0, block), Reports::kNothing) == Answer::kDone;
}

std::optional<qxadc::SensorRecord> Card::ReadSensorRecord(qxadc::SensorSelection place) {
  CardCommand reply;
  const bool is_read = Ask(qxadc::MakeDescribeChannelCommand(place), reply, Reports::kNothing) == Answer::kDone;
  return is_read ? std::optional(qxadc::Unpack<qxadc::SensorRecord>(reply)) : std::nullopt;
}

bool Card::WriteSensorRecord(qxadc::SensorSelection place, const qxadc::SensorRecord& record) {
  const CardCommand command = qxadc::Pack(CommandCode::kWriteSensorRecord, 0, qxadc::PlacedSensorRecord{place, record});
  return Ask(command, Reports::kNothing) == Answer::kDone;
}

bool Card::Send(const CardCommand& command) {
  const int code = port_.SendCommand(command);
  if (code != 0) report_(SendFailure(code));
  return code == 0;
}

Card::Answer Card::Ask(const CardCommand& command, CardCommand& reply, Reports reports) {
  if (const int code = port_.SendCommand(command); code != 0) {
    if (reports == Reports::kFailures) report_(SendFailure(code));
    return Answer::kNone;
  }
  const int code = ReceiveAnswer(port_, reply);
  return Judge(code, reply, reports);
}

Card::Answer Card::Ask(const CardCommand& command, Reports reports) {
  CardCommand reply;
  return Ask(command, reply, reports);
}

Card::Answer Card::TakeNext(CardCommand& reply) {
  const int code = port_.ReceiveCommand(reply);
  return Judge(code, reply, Reports::kFailures);
}

Card::Answer Card::Judge(int code, const CardCommand& reply, Reports reports) const {
  if (code != 0 && reports == Reports::kFailures) report_(ReceiveFailure(code));
  return code != 0 ? Answer::kNone : reply.status == 0 ? Answer::kDone : Answer::kRefused;
}

QDateTime Card::ClockOf(const CardCommand& reply) const {
  if (port_.Type() == qxadc::kTypeOltra) return QDateTime::currentDateTime();
  // The upper bits of these fields are not the date's.
  constexpr int kEpochYear = 80;
  std::tm time = qxadc::ReadGetClockReply(reply);
  time.tm_mday &= 0x3F;
  time.tm_mon = ((time.tm_mon + 1) & 0xF) - 1;
  time.tm_year = ((time.tm_year - kEpochYear) & 0xFF) + kEpochYear;
  return FromRecorderTime(port_.Type(), time);
}

}  // namespace qelora::autolog
