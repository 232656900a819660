#include "gateways/opcgate/ua/server.h"

#include <netinet/in.h>

#include <QTcpServer>
#include <QTcpSocket>
#include <QTimer>

#include "gateways/opcgate/ua/services.h"

namespace qelora::ua {
namespace {

/// What one connection may bring before the others have their turn.
constexpr qint64 kBytesOfATurn = 16384;
constexpr std::chrono::seconds kKeepAlivePeriod{10};
constexpr std::chrono::seconds kLongestOutage{30};

/// The sockets, and all else that lives on the server's thread.
class Listener : public QTcpServer {
 public:
  Listener(AddressSpace& space, const QString& url) : services_(space, platform::SystemClock(), url), ticks_(this) {
    ticks_.setTimerType(Qt::PreciseTimer);
    ticks_.setInterval(kTick);
    connect(&ticks_, &QTimer::timeout, this, &Listener::Tick);
    connect(this, &QTcpServer::newConnection, this, [this] {
      while (QTcpSocket* socket = nextPendingConnection()) Accept(socket);
    });
  }

 private:
  void Accept(QTcpSocket* socket) {
    const auto send = [socket](const QByteArray& bytes) {
      if (!socket->isOpen()) return;
      socket->write(bytes);
      if (socket->bytesToWrite() > kMostUnsentBytes) socket->abort();
    };
    const auto channel = std::make_shared<Channel>(++last_channel_id_, htonl(socket->peerAddress().toIPv4Address()),
                                                   platform::SystemClock(), send);
    if (std::ssize(channels_) >= kMostConnections) WhoGivesWayTo(channel)->Fail(Status::kBadTcpServerTooBusy);
    channels_[socket] = channel;
    socket->setReadBufferSize(kBytesOfATurn);
    socket->setSocketOption(QAbstractSocket::LowDelayOption, 1);
    platform::EndWhenPeerIsGone(static_cast<int>(socket->socketDescriptor()), kKeepAlivePeriod, kLongestOutage);
    connect(socket, &QTcpSocket::readyRead, this, [this, socket] {
      services_.Receive(channels_.at(socket), socket->readAll());
      socket->flush();
      DropEnded();
    });
    // Not at once: a socket may end in the middle of a response.
    connect(socket, &QTcpSocket::disconnected, this, &Listener::DropEnded, Qt::QueuedConnection);
    DropEnded();
    if (!ticks_.isActive()) ticks_.start();
  }

  /// The oldest connection without a session: a client that comes back after an outage leaves one behind, which may
  /// last for an hour. Where all have one, a client with many, or else the newcomer.
  std::shared_ptr<Channel> WhoGivesWayTo(const std::shared_ptr<Channel>& newcomer) const {
    std::shared_ptr<Channel> oldest = newcomer;
    std::vector<std::shared_ptr<Channel>> channels;
    std::vector<platform::Occupant> holders;
    for (const auto& [socket, channel] : channels_) {
      if (channel->id() < oldest->id() && !services_.HasSessionOn(channel->id())) oldest = channel;
      channels.push_back(channel);
      holders.push_back(channel->Holder());
    }
    if (oldest != newcomer) return oldest;
    const std::optional<int> place = platform::SlotFor(newcomer->Holder().host, holders);
    return place ? channels[*place] : newcomer;
  }

  void Tick() {
    for (const auto& [socket, channel] : channels_) channel->CheckTime();
    DropEnded();
    services_.Tick();
    if (channels_.empty() && services_.IsIdle()) ticks_.stop();
  }

  void DropEnded() {
    std::erase_if(channels_, [this](const auto& entry) {
      const auto& [socket, channel] = entry;
      if (!channel->IsClosed() && socket->state() == QAbstractSocket::ConnectedState) return false;
      socket->disconnect(this);
      socket->flush();
      socket->abort();
      socket->deleteLater();
      return true;
    });
  }

  Services services_;
  QTimer ticks_;
  std::map<QTcpSocket*, std::shared_ptr<Channel>> channels_;
  std::uint32_t last_channel_id_ = platform::FromBytes<std::uint16_t>(RandomBytes(2));
};

}  // namespace

std::unique_ptr<Server> Server::Listen(AddressSpace& space, const QHostAddress& address, std::uint16_t port) {
  auto listener = std::make_unique<Listener>(space, QString("opc.tcp://%1:%2").arg(address.toString()).arg(port));
  if (address.isNull() || !listener->listen(address, port)) return nullptr;
  std::unique_ptr<Server> server(new Server);
  server->port_ = listener->serverPort();
  listener->moveToThread(&server->thread_);
  QObject::connect(&server->thread_, &QThread::finished, listener.release(), &QObject::deleteLater);
  server->thread_.start();
  return server;
}

Server::~Server() {
  thread_.quit();
  thread_.wait();
}

}  // namespace qelora::ua
