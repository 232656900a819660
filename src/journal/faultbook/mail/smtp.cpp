#include "journal/faultbook/mail/smtp.h"

#include "journal/faultbook/mail/mail_error.h"
#include "journal/faultbook/mail/message.h"

namespace qelora::faultbook {
namespace {

constexpr qsizetype kMostReplyLineBytes = 512;
constexpr qsizetype kCodeBytes = 3;
constexpr qsizetype kMostAddressBytes = 256;
constexpr QByteArrayView kLineEnd = "\r\n";

}  // namespace

void LSmtp::Deliver(const MailSettings& mail) {
  ReadReply();
  Ask("EHLO anonymous");
  const bool delivered = LogIn(mail) && Transfer(mail);
  Quit();
  if (!delivered) throw MailError::kRefused;
}

QByteArray LSmtp::ReadReply() {
  received_.clear();
  QByteArray line = ReadLine();
  const QByteArray code = line.first(kCodeBytes);
  while (line[kCodeBytes] == '-') line = ReadLine();
  return code;
}

QByteArray LSmtp::ReadLine() {
  while (!received_.contains(kLineEnd)) {
    if (received_.size() >= kMostReplyLineBytes) throw MailError::kBadReply;
    received_ += stream_.ReadSome(kMostReplyLineBytes - received_.size());
  }
  const QByteArray line = received_.first(received_.indexOf(kLineEnd));
  received_.remove(0, line.size() + kLineEnd.size());
  if (line.size() <= kCodeBytes || (line[kCodeBytes] != '-' && line[kCodeBytes] != ' ')) throw MailError::kBadReply;
  return line;
}

QByteArray LSmtp::Ask(const QByteArray& command) {
  stream_.WriteAll(QByteArray(command).append(kLineEnd));
  return ReadReply();
}

bool LSmtp::Accepts(const QByteArray& command) {
  const QByteArray code = Ask(command);
  return code.startsWith('2') || code.startsWith('3');
}

bool LSmtp::LogIn(const MailSettings& mail) {
  return mail.login.isEmpty() || Accepts("AUTH PLAIN " + ('\0' + mail.login + '\0' + mail.password).toBase64());
}

bool LSmtp::Transfer(const MailSettings& mail) {
  if (!Accepts("MAIL FROM:<" + mail.sender.left(kMostAddressBytes) + '>') ||
      !Accepts("RCPT TO:<" + mail.recipient.left(kMostAddressBytes) + '>') || Ask("DATA") != "354") {
    return false;
  }
  stream_.WriteAll(ComposeMessage(mail));
  return ReadReply().startsWith('2');
}

void LSmtp::Quit() {
  try {
    Ask("QUIT");
  } catch (MailError) {
    // The fate of the mail is settled by now.
  }
}

}  // namespace qelora::faultbook
