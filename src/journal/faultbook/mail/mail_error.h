#pragma once

namespace qelora::faultbook {

/// Why a mail was not sent. The streams and the protocol throw it, and `SendMail` returns it.
enum class MailError {
  kUnknownHost,
  kNoSocket,
  kNotConnected,
  kRefused,
  kBadReply,
  kClosedByPeer,
  kTls,
  kSocketIo,  ///< Also a time-out or a cancellation.
};

/// The numbered text that the user sees.
constexpr const char* ErrorText(MailError error) {
  switch (error) {
    case MailError::kUnknownHost:
      return "0x2. There is no network connection";
    case MailError::kNoSocket:
      return "0x3. INVALID_SOCKET";
    case MailError::kNotConnected:
      return "0x4. SOCKET_ERROR";
    case MailError::kRefused:
      return "0x5. message failed";
    case MailError::kBadReply:
      return "0x6. some problem with SMTP";
    case MailError::kClosedByPeer:
      return "0x7. connection closed";
    case MailError::kTls:
      return "0x8. some problems with ssl";
    case MailError::kSocketIo:
      return "0x9. some problem with socket io";
  }
  return "";
}

}  // namespace qelora::faultbook
