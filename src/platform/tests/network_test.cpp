#include "platform/network.h"

#include <gtest/gtest.h>
#include <sys/eventfd.h>

#include <thread>

namespace qelora::platform {
namespace {

TEST(WaitForEvents, EndsWithAStopAndFindsWhatCameBeforeAPassedDeadline) {
  const FileDescriptor counter(::eventfd(0, EFD_CLOEXEC));
  std::jthread([&](std::stop_token stop) {
    EXPECT_FALSE(WaitForEvents(counter.Get(), POLLIN, kNoDeadline, stop));
  }).request_stop();

  const Deadline passed = DeadlineIn(std::chrono::seconds(-1));
  EXPECT_FALSE(WaitForEvents(counter.Get(), POLLIN, passed, {}));
  ::eventfd_write(counter.Get(), 1);
  EXPECT_TRUE(WaitForEvents(counter.Get(), POLLIN, passed, {}));
}

TEST(TcpSocket, GivesUpAPeerThatReadsNothing) {
  const TcpListener listener(0, 1, {htonl(INADDR_LOOPBACK)});
  sockaddr_in local{};
  socklen_t size = sizeof local;
  ::getsockname(listener.Descriptor(), reinterpret_cast<sockaddr*>(&local), &size);
  const auto idler = TcpSocket::Connect(local.sin_addr, ntohs(local.sin_port), kNoDeadline, {});
  const auto socket = listener.Accept();
  ASSERT_TRUE(idler && socket);
  socket->LimitOutage(std::chrono::milliseconds(200));
  EXPECT_FALSE(socket->Send(QByteArray(1 << 26, 'x'), {}, false, DeadlineIn(std::chrono::minutes(1))));
  EXPECT_EQ(errno, ETIMEDOUT);
}

TEST(SocketError, HasTheNumberAndNameThatMessagesShow) {
  EXPECT_EQ(ToSocketError(EAGAIN).number, 10035);
  EXPECT_EQ(ToSocketError(EADDRINUSE).number, 10048);
  EXPECT_EQ(ToSocketError(EPIPE).number, 10054);
  EXPECT_EQ(ToSocketError(ECONNREFUSED).number, 10061);
  EXPECT_STREQ(ToSocketError(ETIMEDOUT).name, "WSAETIMEDOUT");
  EXPECT_EQ(ToSocketError(EXDEV).name, nullptr);
}

}  // namespace
}  // namespace qelora::platform
