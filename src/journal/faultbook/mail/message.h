#pragma once

#include <QByteArray>

#include "journal/faultbook/mail/mail_settings.h"

namespace qelora::faultbook {

/// The text that follows DATA, with its terminator. Lines end in CR LF, keep within SMTP's 1000 bytes without changing
/// what a reader sees, and have a leading "." doubled.
QByteArray ComposeMessage(const MailSettings& mail);

}  // namespace qelora::faultbook
