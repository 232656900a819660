#include "net/netfetch/connection.h"

#include <cerrno>

#include "net/netfetch/session.h"
#include "platform/bytes.h"
#include "platform/icmp_echo.h"
#include "platform/network.h"
#include "platform/waiting.h"

namespace qelora::netfetch {
namespace {

using namespace std::chrono_literals;

constexpr auto kRoundPause = 1s;
constexpr auto kConnectTimeout = 21s;
constexpr auto kReceiveTimeout = 60s;
/// Senders send every second or more often.
constexpr auto kUsualSilence = 3s;
constexpr int kPingsBeforeConnecting = 2;
constexpr int kPingFailed = 11011;

QString ConnectFailureText(int error) {
  if (error == EBADF) return "Не удалось инициализировать сетевую подсистему";
  constexpr std::pair<int, const char*> kReasons[] = {
      {EADDRINUSE, " Сокет уже используется: на одном компьютере может работать только 1 сервер"},
      {EADDRNOTAVAIL, " Указанный адрес недействителен"},
      {ENETDOWN, " Ошибка подсети"},
      {EISCONN, " Сокет уже соединён"},
      {ETIMEDOUT, " Время установки соединения истекло"},
      {ECONNREFUSED, " Попытка соединения отклонена"}};
  QString text = QString("ошибка %1").arg(platform::ToSocketError(error).number);
  for (const auto& [known, reason] : kReasons) {
    if (known == error) text += reason;
  }
  return text;
}

class Connection {
 public:
  Connection(ServerConnectionInfo& sender, Publisher& publisher, const std::stop_token& stop)
      : sender_(sender), publisher_(publisher), stop_(stop) {}

  void Run() {
    sender_.SetStatusText({}, Status::kWaiting);
    int answered_pings = 0;
    while (Pause()) {
      answered_pings = PingSender() ? answered_pings + 1 : 0;
      if (answered_pings == kPingsBeforeConnecting) {
        answered_pings = 0;
        Connect();
      }
      Pause();
    }
  }

 private:
  bool Pause() const { return platform::SleepUnlessStopped(kRoundPause, stop_); }

  /// Where no echo may be sent, the sender counts as reachable.
  bool PingSender() {
    if (platform::IcmpEcho({sender_.address}, {}, stop_).status != platform::EchoStatus::kNoAnswer) return true;
    ReportOnce(QString("ошибка %1 Не удалось выполнить пинг").arg(kPingFailed));
    return false;
  }

  void Connect() {
    const auto socket =
        platform::TcpSocket::Connect({sender_.address}, net::kLinkPort, platform::DeadlineIn(kConnectTimeout), stop_);
    if (!socket) return ReportOnce(ConnectFailureText(errno));
    last_failure_.clear();
    sender_.SetConnected(true);
    sender_.SetStatusText("Соединение с [" + name_ + "] установлено", Status::kConnected);
    socket->Send(platform::BytesOf(net::ZipRequest()), stop_);
    Receive(*socket);
    sender_.SetConnected(false);
  }

  void Receive(const platform::TcpSocket& socket) {
    Session session(sender_, publisher_, stop_);
    platform::TcpSocket::Received received;
    while ((received = ReceiveSome(socket, session.Room())).size > 0) {
      sender_.CountBytes(received.size);
      if (!session.Take(received.size)) return;
    }
    if (stop_.stop_requested()) return;
    const int number = platform::ToSocketError(received.error).number;
    sender_.SetStatusText(received.error == 0
                              ? QString("Соединение с [%1] закрыто").arg(name_)
                              : QString("Ошибка получения данных от %1 с кодом %2").arg(name_).arg(number),
                          Status::kError);
  }

  /// A pulled cable does not end the connection, so the row must tell that nothing comes.
  platform::TcpSocket::Received ReceiveSome(const platform::TcpSocket& socket, std::span<char> room) {
    const auto received = socket.Receive(room, platform::DeadlineIn(kUsualSilence), stop_);
    if (received.error != ETIMEDOUT || stop_.stop_requested()) return received;
    sender_.SetStatusText({}, Status::kWaiting);
    return socket.Receive(room, platform::DeadlineIn(kReceiveTimeout - kUsualSilence), stop_);
  }

  void ReportOnce(const QString& failure) {
    if (stop_.stop_requested() || std::exchange(last_failure_, failure) == failure) return;
    const QString text = '[' + name_ + "] " + failure;
    sender_.SetStatusText(text, Status::kError);
    net::JournalError(text);
  }

  ServerConnectionInfo& sender_;
  Publisher& publisher_;
  const std::stop_token stop_;
  const QString name_ = Bracketed(sender_.address);
  QString last_failure_;
};

}  // namespace

void ClientDataThread(ServerConnectionInfo& sender, Publisher& publisher, const std::stop_token& stop) {
  Connection(sender, publisher, stop).Run();
}

}  // namespace qelora::netfetch
