#pragma once

#include <string>

#include "drivers/link/link_socket.h"

namespace qelora::drivers::ethlink {

/// Why a connection was given up.
enum class LinkStatus : std::uint32_t {
  kWorks = 0,
  kNoGreeting = 1,
  kGreetingTooLong = 2,
  kGreetingCutShort = 3,
  kIdentificationNotSent = 4,
  kIdentificationNotAnswered = 5,
  kWrongIdentity = 6,
  kSettingsNotSent = 8,
  kSettingsNotAnswered = 9,
  kAnswerCutShort = 13,
  kNotConnected = 66,
};

/// One of the three TCP connections to a module.
class CClntSocket : public link::LinkSocket {
 public:
  /// Where the usual quarter of an hour is too long for a peer to be away.
  explicit CClntSocket(std::optional<std::chrono::milliseconds> longest_outage = {})
      : longest_outage_(longest_outage) {}

  /// Waits as long as the system tries, or until the link is aborted. The address must be a dotted one.
  bool ConnectClient(int port, const std::string& address, const std::stop_token& closing);
  /// Reads and drops what the module says first.
  LinkStatus ReadGreeting();
  /// For a module that sends a long file on its old connection, and may take no command before the end of that. Gives
  /// up after a few seconds.
  bool ConnectAnew(int port, const std::string& address, const platform::Clock& clock, const std::stop_token& closing);
  /// Gives such a module this command.
  void StopAnew(int port, const std::string& address, QByteArrayView stop);

 private:
  const std::optional<std::chrono::milliseconds> longest_outage_;
};

}  // namespace qelora::drivers::ethlink
