#include "qxadc/connection.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <future>

namespace qelora::qxadc {
namespace {

/// The test is the host, which answers only when it is told to.
class SlowHost : public testing::Test {
 protected:
  std::future<int> SwitchLine() {
    return std::async(std::launch::async, [this] {
      return int{connection_.Call({.operation = Operation::kWriteDigitalPort}, nullptr).status};
    });
  }
  Request Next() const {
    Request request;
    EXPECT_TRUE(ReceivePacket(host_.Get(), &request, sizeof request));
    return request;
  }
  bool HasNext() const {
    char byte = 0;
    return ::recv(host_.Get(), &byte, 1, MSG_PEEK | MSG_DONTWAIT) > 0;
  }
  void Answer(const Request& request) const {
    const Reply reply{.sequence = request.sequence};
    EXPECT_TRUE(SendPacket(host_.Get(), &reply, sizeof reply));
  }

  static std::array<int, 2> NewSocketPair() {
    std::array<int, 2> ends{};
    EXPECT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends.data()), 0);
    return ends;
  }

  const std::array<int, 2> ends_ = NewSocketPair();
  const platform::FileDescriptor host_{ends_[0]};
  Connection connection_{platform::FileDescriptor(ends_[1]), SharedMemory::Create(sizeof(ModuleTable))};
};

TEST_F(SlowHost, HearsNoFarewellBehindAnUnansweredCall) {
  std::future<int> status = SwitchLine();
  const Request request = Next();
  connection_.SayFarewell();
  EXPECT_FALSE(HasNext());
  Answer(request);
  EXPECT_EQ(status.get(), kOk);
  connection_.SayFarewell();
  EXPECT_TRUE(HasNext());
}

TEST_F(SlowHost, GetsACallAsSoonAsItHasRoomForIt) {
  constexpr int kMoreThanItHolds = 1000;
  for (int i = 0; i < kMoreThanItHolds; ++i) connection_.SayFarewell();
  std::future<int> status = SwitchLine();
  EXPECT_EQ(status.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
  Request request;
  do request = Next();
  while (request.operation == Operation::kFarewell);
  Answer(request);
  EXPECT_EQ(status.get(), kOk);
}

}  // namespace
}  // namespace qelora::qxadc
