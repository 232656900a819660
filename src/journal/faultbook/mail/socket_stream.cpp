#include "journal/faultbook/mail/socket_stream.h"

#include <QHostInfo>
#include <QNetworkProxy>

#include "journal/faultbook/mail/mail_error.h"

namespace qelora::faultbook {
namespace {

MailError TransferError(QAbstractSocket::SocketError error) {
  switch (error) {
    case QAbstractSocket::RemoteHostClosedError:
      return MailError::kClosedByPeer;
    case QAbstractSocket::SslHandshakeFailedError:
    case QAbstractSocket::SslInternalError:
    case QAbstractSocket::SslInvalidUserDataError:
      return MailError::kTls;
    default:
      return MailError::kSocketIo;
  }
}

}  // namespace

LSockByteStream::LSockByteStream(std::stop_token stop, std::chrono::milliseconds timeout)
    : stop_(std::move(stop)), timeout_(timeout) {
  socket_.setProxy(QNetworkProxy::NoProxy);
  const auto wake = [this] { loop_.quit(); };
  QObject::connect(&socket_, &QSslSocket::stateChanged, wake);
  QObject::connect(&socket_, &QSslSocket::encrypted, wake);
  QObject::connect(&socket_, &QSslSocket::readyRead, wake);
  QObject::connect(&socket_, &QSslSocket::bytesWritten, wake);
  QObject::connect(&socket_, &QSslSocket::encryptedBytesWritten, wake);
  QObject::connect(&socket_, &QSslSocket::errorOccurred, [this] {
    failed_ = true;
    loop_.quit();
  });
}

LSockByteStream::~LSockByteStream() {
  socket_.abort();
}

QHostAddress LSockByteStream::Resolve(const QString& host) {
  const QHostAddress dotted(host);
  for (const QHostAddress& address : dotted.isNull() ? LookUp(host) : QList{dotted}) {
    if (address.protocol() == QAbstractSocket::IPv4Protocol && !address.isBroadcast()) return address;
  }
  throw MailError::kUnknownHost;
}

void LSockByteStream::Connect(const QHostAddress& address, quint16 port) {
  socket_.connectToHost(address, port);
  if (WaitUntil([this] { return socket_.state() == QAbstractSocket::ConnectedState; })) return;
  throw socket_.error() == QAbstractSocket::SocketResourceError ? MailError::kNoSocket : MailError::kNotConnected;
}

void LSockByteStream::TlsHandshake(const QString& host) {
  socket_.setPeerVerifyMode(QSslSocket::VerifyPeer);
  socket_.setPeerVerifyName(host);
  socket_.startClientEncryption();
  TransferUntil([this] { return socket_.isEncrypted(); });
}

QByteArray LSockByteStream::ReadSome(qsizetype most_bytes) {
  TransferUntil([this] { return socket_.bytesAvailable() > 0; });
  return socket_.read(most_bytes);
}

void LSockByteStream::WriteAll(const QByteArray& bytes) {
  if (failed_ || socket_.write(bytes) != bytes.size()) throw TransferError(socket_.error());
  TransferUntil([this] { return socket_.bytesToWrite() + socket_.encryptedBytesToWrite() == 0; });
}

QList<QHostAddress> LSockByteStream::LookUp(const QString& name) {
  std::optional<QHostInfo> found;
  QObject receiver;
  const int lookup = QHostInfo::lookupHost(name, &receiver, [&](const QHostInfo& info) {
    found = info;
    loop_.quit();
  });
  if (WaitUntil([&] { return found.has_value(); })) return found->addresses();
  QHostInfo::abortHostLookup(lookup);
  return {};
}

bool LSockByteStream::WaitUntil(const std::function<bool()>& done) {
  bool timed_out = false;
  QTimer silence;
  silence.callOnTimeout([&] {
    timed_out = true;
    loop_.quit();
  });
  // Queued, so that a request which comes just before the loop runs is not lost.
  const std::stop_callback on_stop(stop_, [this] { QMetaObject::invokeMethod(&loop_, "quit", Qt::QueuedConnection); });
  while (!stop_.stop_requested()) {
    if (done()) return true;
    if (failed_ || timed_out) break;
    silence.start(timeout_);
    loop_.exec();
  }
  return false;
}

void LSockByteStream::TransferUntil(const std::function<bool()>& done) {
  if (!WaitUntil(done)) throw TransferError(socket_.error());
}

}  // namespace qelora::faultbook
