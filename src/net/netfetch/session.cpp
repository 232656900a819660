#include "net/netfetch/session.h"

#include <QDateTime>
#include <algorithm>

#include "platform/bytes.h"
#include "platform/waiting.h"

namespace qelora::netfetch {
namespace {

constexpr char kBadDataText[] = "Ошибка в принятых данных: возможно, требуется обновить версию сервера";
constexpr char kNoServerText[] = "Ошибка: отсутствует связь с acqserver";
constexpr char kWriteFailedText[] = "Ошибка обработки данных acqserver %1 канала %2";
constexpr std::chrono::seconds kLongestWaitForRoom{1};
constexpr std::chrono::seconds kChangePeriod{1};

enum class Remedy { kNone, kRebuild, kClose };

struct WriteFailure {
  int code;
  const char* text;  ///< may have the code as %1 and the channel as %2
  Remedy remedy;
};

using dataport::Code;
using dataport::WriteCode;
constexpr int kNoSystemResources = -8;
constexpr WriteFailure kWriteFailures[] = {
    {Code::kNotConnected, kNoServerText, Remedy::kClose},
    {Code::kNoServer, kNoServerText, Remedy::kClose},
    {Code::kIndexNegative, kWriteFailedText, Remedy::kRebuild},
    {Code::kIndexTooLarge, kWriteFailedText, Remedy::kRebuild},
    {dataport::ConnectCode::kNoRoomForChannels, kWriteFailedText, Remedy::kRebuild},
    {WriteCode::kNetBadRate, kWriteFailedText, Remedy::kNone},
    {WriteCode::kNoRings, "Ошибка: недостаточно памяти", Remedy::kClose},
    {kNoSystemResources,
     "Критическая ошибка: требуется перезагрузка.\nНедостаточно системных ресурсов для работы acqserver",
     Remedy::kClose},
    {WriteCode::kReadOnlyConnection, kWriteFailedText, Remedy::kClose},
    {WriteCode::kNoSuchChannel, kWriteFailedText, Remedy::kRebuild},
    {WriteCode::kBadRate, kWriteFailedText, Remedy::kNone},
    {WriteCode::kNotListed, kWriteFailedText, Remedy::kRebuild},
};

}  // namespace

Session::~Session() {
  sender_.feed->CutOff(!is_refused_);
  publisher_.ShowStatuses();
  if (is_refused_) publisher_.RebuildVirtualChannels();
}

bool Session::Take(std::size_t size) {
  framer_.Filled(size);
  while (!stop_.stop_requested()) {
    const std::optional<QByteArrayView> message = framer_.Next();
    if (!message) break;
    Handle(*message);
    if (is_refused_) return false;
  }
  if (framer_.IsBroken()) sender_.SetStatusText(kBadDataText, Status::kError);
  return !framer_.IsBroken();
}

void Session::Handle(QByteArrayView message) {
  const std::optional<QByteArrayView> raw = packer_.Unpack(message);
  if (!raw) return sender_.SetStatusText(kBadDataText, Status::kError);
  switch (platform::FromBytes<net::NetMsgHeader>(*raw).type) {
    case net::NETMSG_HELLO:
      return sender_.SetStatusText("Соединение установлено", Status::kConnected);
    case net::NETMSG_CHANNELS_RAW:
      if (auto description = net::DecodeDescription(*raw)) return OnDescription(std::move(*description));
      break;
    case net::NETMSG_STATUS_RAW:
      if (const auto statuses = net::DecodeStatus(*raw)) return OnStatuses(*statuses);
      break;
    case net::NETMSG_DATA_RAW:
      if (const auto block = net::DecodeSamples(*raw, samples_)) return OnSamples(*block);
      break;
    case net::NETMSG_OLD_VERSION:
    case net::NETMSG_OLD_VERSION_2:
      return Refuse(QString("Версия Передатчика по ардесу [%1] данных устаревшая или не поддерживается")
                        .arg(Bracketed(sender_.address)));
    default:
      return sender_.SetStatusText("Получен неизвестный пакет", Status::kError);
  }
  sender_.SetStatusText(kBadDataText, Status::kError);
}

void Session::OnDescription(net::Description description) {
  CompareClocks(description.time);
  const QStringList own_addresses = LocalAddressList();
  const QString prefix = GroupPrefix(description.sender, sender_.address);
  if (ContainsLocalAddress(own_addresses, prefix)) {
    return Refuse("Обнаружено соединение с локальным передатчиком\n" + prefix +
                  "\nПриемник не может принимать свои собственные каналы\nСоединение закрыто");
  }
  const int count = static_cast<int>(description.channels.size());
  sender_.SetDescription(description.sender, count);
  for (net::ChannelDescription& channel : description.channels) {
    if (ContainsLocalAddress(own_addresses, channel.group)) {
      return Refuse("Внимание!\nОбнаружено рекурсивное соединение.\nИсточник канала " + channel.group + '.');
    }
    channel.group = ShortenChain(prefix + channel.group);
  }
  sender_.SetStatusText(QString("Получен список %1 каналов").arg(count), Status::kConnected);
  described_ = std::move(description.channels);
  awaits_statuses_ = true;
}

void Session::OnStatuses(std::span<const net::ChannelStatus> statuses) {
  // Every program of this computer follows each change of the list.
  platform::SleepUnlessStopped(std::chrono::milliseconds(next_change_.remainingTime()), stop_);
  next_change_.setRemainingTime(kChangePeriod);
  awaits_statuses_ = false;
  sender_.feed->Describe(described_, statuses);
  publisher_.RebuildVirtualChannels();
}

void Session::CompareClocks(const net::TimeStamp& time) {
  const QDateTime now = QDateTime::currentDateTimeUtc();
  if (time.seconds / 60 == now.toSecsSinceEpoch() / 60) return;
  const QString format = "yyyy.MM.dd HH:mm:ss";
  const QString theirs = QDateTime::fromSecsSinceEpoch(time.seconds, Qt::UTC).toString(format);
  sender_.SetStatusText(QString("Разное время: Передатчик %1, приемник %2").arg(theirs, now.toString(format)),
                        Status::kConnected);
}

void Session::OnSamples(const net::SampleBlock& block) {
  if (awaits_statuses_) OnStatuses({});  // This sender sends none.
  sender_.feed->AwaitRoom(block.channel, kLongestWaitForRoom, stop_);
  const std::optional<double> shift_s = publisher_.ShiftFrom(block.server_start);
  if (!shift_s) return;
  const std::optional<int> code = sender_.feed->Put(block, *shift_s);
  if (!code) return;
  if (*code != WriteCode::kTimeNotPositive) return OnWriteCode(*code, block.channel);
  // It may last for hours, as while the sender plays a record, and is told once.
  const bool is_repeated = std::exchange(last_write_code_, *code) == *code;
  const auto early_s = static_cast<std::int64_t>(-(block.end_time_s + *shift_s));
  const QString text = QString("Ожидание получения данных... %1 секунд").arg(early_s);
  sender_.SetStatusText(is_repeated ? QString() : text, Status::kWaiting);
}

void Session::OnWriteCode(int code, int channel) {
  const bool is_repeated = std::exchange(last_write_code_, code) == code;
  const WriteFailure* failure = std::ranges::find(kWriteFailures, code, &WriteFailure::code);
  if (failure == std::end(kWriteFailures)) return sender_.SetStatusText({}, Status::kConnected);
  const QString text =
      QString(failure->text).replace("%1", QString::number(code)).replace("%2", QString::number(channel));
  sender_.SetStatusText(is_repeated ? QString() : text, Status::kError);
  if (failure->remedy == Remedy::kRebuild) publisher_.RequestRepair();
  if (failure->remedy == Remedy::kClose) Refuse({});
}

void Session::Refuse(const QString& text) {
  sender_.SetStatusText(text, Status::kError);
  is_refused_ = true;
}

}  // namespace qelora::netfetch
