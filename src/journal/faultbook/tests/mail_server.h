#pragma once

#include <QSslConfiguration>
#include <QString>

#include "journal/faultbook/mail/mail_settings.h"
#include "support/process.h"

namespace qelora::faultbook {

/// A stock SMTP server on loopback. It prints "mail" when it has stored one, and "stalled" when it stops answering.
class MailServer {
 public:
  enum class Kind {
    kPlain,
    kTls,  ///< With a certificate for "localhost" from a new authority, which this process trusts meanwhile.
  };

  explicit MailServer(Kind kind);
  ~MailServer();

  /// Settings with which a mail gets through.
  MailSettings Settings() const;
  void DistrustAuthority() const;
  QString NextEvent() { return process_.ReadLine(); }

  /// Where the last mail lies, as the server understood it.
  static QString MailPath();

  /// A mail to this address is never answered.
  static constexpr char kStallingRecipient[] = "stall@example.org";

 private:
  Kind kind_;
  QSslConfiguration outer_configuration_ = QSslConfiguration::defaultConfiguration();
  test::Process process_;
  quint16 port_;
};

}  // namespace qelora::faultbook
