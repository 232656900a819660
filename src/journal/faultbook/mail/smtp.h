#pragma once

#include <QByteArray>

#include "journal/faultbook/mail/byte_stream.h"
#include "journal/faultbook/mail/mail_settings.h"

namespace qelora::faultbook {

/// The client's side of one SMTP conversation.
class LSmtp {
 public:
  explicit LSmtp(LByteStream& stream) : stream_(stream) {}

  /// From the greeting to QUIT. Throws `MailError` unless the server accepted the text.
  void Deliver(const MailSettings& mail);

 private:
  /// The three bytes that begin the reply, once all its lines have come.
  QByteArray ReadReply();
  QByteArray ReadLine();
  QByteArray Ask(const QByteArray& command);
  bool Accepts(const QByteArray& command);
  bool LogIn(const MailSettings& mail);
  bool Transfer(const MailSettings& mail);
  void Quit();

  LByteStream& stream_;
  QByteArray received_;
};

}  // namespace qelora::faultbook
