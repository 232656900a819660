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
  const std::jthread limit([this](const std::stop_token& is_over) {
    if (platform::SleepUnlessStopped(kPatienceForStopAnew, is_over)) AbortLink();
  });
  if (!ConnectClient(port, address, {}) || ReadGreeting() != LinkStatus::kWorks || !SendBytes(stop)) return;
  CommandFrame answer;
  ReceiveFrame(answer);
}

}  // namespace qelora::drivers::ethlink
