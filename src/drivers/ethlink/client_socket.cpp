#include "drivers/ethlink/client_socket.h"

#include <arpa/inet.h>

#include <array>

#include "drivers/ethlink/frames.h"

namespace qelora::drivers::ethlink {
namespace {

constexpr std::chrono::seconds kPatienceForNewConnection{3};
/// The system itself repeats a request that got lost only after a second, and then ever more rarely.
constexpr std::chrono::milliseconds kLongestTry{500};
/// A module with room for one connection takes the next only when it has noticed the end of the last.
constexpr std::chrono::milliseconds kPauseBeforeNextTry{20};

}  // namespace

bool CClntSocket::ConnectClient(int port, const std::string& address, const std::stop_token& closing) {
  const std::stop_token aborted = BeginAttempt(closing);
  in_addr peer{};
  if (::inet_pton(AF_INET, address.c_str(), &peer) != 1) return false;
  auto socket = platform::TcpSocket::Connect(peer, static_cast<std::uint16_t>(port), platform::kNoDeadline, aborted);
  if (!socket) return false;
  if (longest_outage_) socket->LimitOutage(*longest_outage_);
  return Adopt(std::move(*socket));
}

LinkStatus CClntSocket::ReadGreeting() {
  std::uint32_t length = 0;
  if (!ReceiveFrame(length)) return LinkStatus::kNoGreeting;
  if (length > kLongestGreeting) return LinkStatus::kGreetingTooLong;
  std::array<char, kLongestGreeting> text;
  return ReceiveBytes(std::span(text).first(length)) ? LinkStatus::kWorks : LinkStatus::kGreetingCutShort;
}

bool CClntSocket::ConnectAnew(int port, const std::string& address, const platform::Clock& clock,
                              const std::stop_token& closing) {
  const auto deadline = clock.Now() + kPatienceForNewConnection;
  do {
    const std::jthread limit = AbortLinkAfter(kLongestTry, clock);
    if (ConnectClient(port, address, closing) && ReadGreeting() == LinkStatus::kWorks) return true;
  } while (clock.Now() < deadline && clock.SleepFor(kPauseBeforeNextTry, closing));
  return false;
}

void CClntSocket::StopAnew(int port, const std::string& address, QByteArrayView stop) {
  const platform::Clock& clock = platform::SystemClock();
  if (!ConnectAnew(port, address, clock, {})) return;
  const std::jthread limit = AbortLinkAfter(kPatienceForNewConnection, clock);
  CommandFrame answer;
  if (SendBytes(stop)) ReceiveFrame(answer);
}

}  // namespace qelora::drivers::ethlink
