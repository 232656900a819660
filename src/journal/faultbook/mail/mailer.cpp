#include "journal/faultbook/mail/mailer.h"

#include "journal/faultbook/mail/smtp.h"
#include "journal/faultbook/mail/socket_stream.h"

namespace qelora::faultbook {
namespace {

/// A line end would start a command or a header of its own.
bool HasControlCharacter(const QByteArray& text) {
  return std::ranges::any_of(text, [](unsigned char byte) { return byte < ' '; });
}

}  // namespace

std::optional<MailError> SendMail(const MailSettings& mail, std::stop_token stop, std::chrono::milliseconds timeout) {
  if (HasControlCharacter(mail.sender + mail.recipient + mail.subject)) return MailError::kRefused;
  try {
    LSockByteStream stream(std::move(stop), timeout);
    const QHostAddress address = stream.Resolve(mail.host);
    if (!mail.login.isEmpty() && !mail.tls && !address.isLoopback()) return MailError::kTls;
    stream.Connect(address, mail.port);
    if (mail.tls) stream.TlsHandshake(mail.host);
    LSmtp(stream).Deliver(mail);
    return std::nullopt;
  } catch (MailError error) {
    return error;
  }
}

}  // namespace qelora::faultbook
