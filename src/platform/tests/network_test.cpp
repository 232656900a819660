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
