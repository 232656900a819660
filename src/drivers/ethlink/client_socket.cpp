#include "drivers/ethlink/client_socket.h"

#include <arpa/inet.h>

#include <array>
#include <thread>

#include "drivers/ethlink/frames.h"
#include "platform/waiting.h"

namespace qelora::drivers::ethlink {
namespace {

constexpr std::chrono::seconds kPatienceForStopAnew{3};

}  // namespace

bool CClntSocket::ConnectClient(int port, const std::string& address, const std::stop_token& closing) {
  const std::stop_token aborted = BeginAttempt(closing);
  in_addr peer{};
  if (::inet_pton(AF_INET, address.c_str(), &peer) != 1) return false;
  auto socket = platform::TcpSocket::Connect(peer, static_cast<std::uint16_t>(port), platform::kNoDeadline, aborted);
  return socket && Adopt(std::move(*socket));
}

LinkStatus CClntSocket::ReadGreeting() {
  std::uint32_t length = 0;
  if (!ReceiveFrame(length)) return LinkStatus::kNoGreeting;
  if (length > kLongestGreeting) return LinkStatus::kGreetingTooLong;
  std::array<char, kLongestGreeting> text;
  return ReceiveBytes(std::span(text).first(length)) ? LinkStatus::kWorks : LinkStatus::kGreetingCutShort;
}

void CClntSocket::StopAnew(int port, const std::string& address, QByteArrayView stop) {
  std::stop_source over;
  const std::jthread limit([&](const std::stop_token& is_done) {
    if (!platform::SleepUnlessStopped(kPatienceForStopAnew, is_done)) return;
    over.request_stop();
    AbortLink();
  });
  while (!ConnectClient(port, address, over.get_token()) || ReadGreeting() != LinkStatus::kWorks) {
    if (!platform::SleepUnlessStopped(kPauseBeforeNextTry, over.get_token())) return;
  }
  CommandFrame answer;
  if (SendBytes(stop)) ReceiveFrame(answer);
}

}  // namespace qelora::drivers::ethlink
