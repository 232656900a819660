#pragma once

#include <chrono>
#include <optional>
#include <stop_token>

#include "journal/faultbook/mail/mail_error.h"
#include "journal/faultbook/mail/mail_settings.h"

namespace qelora::faultbook {

/// How long a silent server is waited for.
inline constexpr std::chrono::seconds kMailTimeout{60};

/// Sends one mail over a connection of its own, and blocks until that is closed or a stop is requested. Empty exactly
/// when the server accepted the text. A login goes only over TLS or to this computer.
std::optional<MailError> SendMail(const MailSettings& mail, std::stop_token stop = {},
                                  std::chrono::milliseconds timeout = kMailTimeout);

}  // namespace qelora::faultbook
