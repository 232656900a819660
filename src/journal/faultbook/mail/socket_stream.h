#pragma once

#include <QEventLoop>
#include <QHostAddress>
#include <QSslSocket>
#include <chrono>
#include <functional>
#include <stop_token>

#include "journal/faultbook/mail/byte_stream.h"

namespace qelora::faultbook {

/// A TCP connection, plain or with TLS, for the thread that made it. Every call throws `MailError` on failure, when
/// nothing has moved for `timeout`, and at once when a stop is requested.
class LSockByteStream final : public LByteStream {
 public:
  LSockByteStream(std::stop_token stop, std::chrono::milliseconds timeout);
  ~LSockByteStream() override;

  /// The first IPv4 address of a name or of a dotted address.
  QHostAddress Resolve(const QString& host);
  void Connect(const QHostAddress& address, quint16 port);
  /// The server's certificate must lead to an authority that the system trusts, and name `host`.
  void TlsHandshake(const QString& host);

  QByteArray ReadSome(qsizetype most_bytes) override;
  void WriteAll(const QByteArray& bytes) override;

 private:
  QList<QHostAddress> LookUp(const QString& name);
  /// False when the socket failed, the time ran out or a stop was requested first.
  bool WaitUntil(const std::function<bool()>& done);
  void TransferUntil(const std::function<bool()>& done);

  std::stop_token stop_;
  std::chrono::milliseconds timeout_;
  bool failed_ = false;
  QEventLoop loop_;
  QSslSocket socket_;
};

}  // namespace qelora::faultbook
