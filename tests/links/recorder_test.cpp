// A recorder's card over the Ethernet, beside the recorder's measuring.

#include <QFile>
#include <numeric>

#include "links/helpers.h"
#include "qxadc/card_records.h"
#include "qxadc/file_blocks.h"

namespace qelora::test {
namespace {

using namespace qxadc;
using namespace std::chrono_literals;

constexpr int kType = 19;
constexpr int kNumber = 67;

class RecorderOnEthernet : public testing::Test {
 protected:
  void Send(CommandCode code, const char* name = "") {
    CardCommand command{.code = code};
    std::strcpy(reinterpret_cast<char*>(command.payload), name);
    int size = sizeof command;
    ASSERT_EQ(QxSendCommand(kType, kNumber, &command, &size), kOk);
  }

  CardCommand Receive() {
    while (replies_.empty()) {
      if (const int status = QxReceiveFileBlocks(kType, kNumber, &replies_); status != kOk && replies_.empty())
        throw std::runtime_error("no reply: " + std::to_string(status));
    }
    const CardCommand reply = replies_.front();
    replies_.pop_front();
    return reply;
  }

  /// Reads the file of numbers, and counts those that are right.
  std::int64_t Copy(std::chrono::milliseconds pause) {
    Send(CommandCode::kReadFile, "LONG.BIN");
    EXPECT_EQ(Receive().status, 0);
    std::int64_t count = 0;
    for (CardCommand block = Receive(); block.length > 0; block = Receive()) {
      if (count * 4 >= kFileBytes / 2) RunEventsFor(std::exchange(pause, 0ms));
      for (const std::int32_t number : Unpack<std::array<std::int32_t, kPayloadBytes / 4>>(block)) {
        if (number != count || count * 4 == kFileBytes) return count;
        ++count;
      }
    }
    Receive();
    return count;
  }

  static constexpr std::int64_t kFileBytes = std::int64_t{504} * 60'000;

  std::deque<CardCommand> replies_;
  const QString card_ = ScratchPath("card/info.adc").chopped(8);
  const QString file_ = [this] {
    std::vector<std::int32_t> numbers(kFileBytes / 4);
    std::iota(numbers.begin(), numbers.end(), 0);
    WriteFile(card_ + "info.adc", "");
    return WriteFile(card_ + "long.bin", platform::BytesOf(numbers).toByteArray());
  }();
  RigModule Module(const QString& wire_keys = "") const {
    return OnEthernet({.type = kType,
                       .rate_hz = 2'500,
                       .bits = 32,
                       .inputs = {Ramp()},
                       .more_keys = QString(R"("gps": {}, "card": {"folder": "%1"})").arg(card_)},
                      OwnAddress(), wire_keys);
  }
  const Rig rig_{Module()};
};

TEST_F(RecorderOnEthernet, ALongFileIsCopiedWhileTheInputIsMeasuredAndItsReaderMayPause) {
  ASSERT_EQ(AdcStart(kType, kNumber), kOk);
  ASSERT_EQ(QxStartBufReadingUART(kType, kNumber), kOk);  // As a program does that reads the receiver meanwhile.
  const int changes = BlockOf(kType, kNumber).change_counter;
  ASSERT_EQ(QxExclusive1Open(kType, kNumber), kOk);
  for (const auto pause : {0ms, 5000ms}) EXPECT_EQ(Copy(pause) * 4, kFileBytes);
  EXPECT_EQ(BlockOf(kType, kNumber).change_counter, changes);
  const std::span words = FirstWords(kType, kNumber, BlockOf(kType, kNumber).adc_position);
  EXPECT_GT(words.size(), 5 * 2 * 2'500u);
  for (std::size_t n = 0; 2 * n + 1 < words.size(); ++n) {
    ASSERT_EQ((words[2 * n + 1] << 16 | static_cast<std::uint16_t>(words[2 * n])) >> 8, n % 32768) << n;
  }
}

TEST_F(RecorderOnEthernet, ACopyThatIsGivenUpHoldsUpNobody) {
  ASSERT_EQ(QxExclusive1Open(kType, kNumber), kOk);
  Send(CommandCode::kReadFile, "LONG.BIN");
  for (int reply = 0; reply < 100; ++reply) Receive();
  RunEventsFor(1s);
  replies_.clear();
  Send(CommandCode::kListCard);
  EXPECT_EQ(Receive().code, CommandCode::kListCard);

  Send(CommandCode::kReadFile, "LONG.BIN");
  RunEventsFor(1s);
  ASSERT_EQ(QxExclusive1Close(kType, kNumber), kOk);
  DeviceInfoBlock block;
  EXPECT_EQ(QxGetInfo(kType, kNumber, &block), kOk);
  EXPECT_EQ(AdcStart(kType, kNumber), kOk);
  EXPECT_EQ(QxnetGetReady(kType, kNumber), kLinkReady);
}

TEST_F(RecorderOnEthernet, ACutInAFileMakesItNoForeignModule) {
  Send(CommandCode::kReadFile, "LONG.BIN");
  for (int reply = 0; reply < 100; ++reply) Receive();
  rig_.Rewrite(Module(R"("down": true)"));
  ASSERT_TRUE(WaitFor([] { return QxnetGetReady(kType, kNumber) == kLinkCommandLost; }));
  rig_.Rewrite(Module());
  ASSERT_TRUE(WaitFor([] { return QxnetGetReady(kType, kNumber) != kLinkCommandLost; }));
  EXPECT_TRUE(WaitFor([] { return QxnetGetReady(kType, kNumber) == kLinkReady; }));
}

}  // namespace
}  // namespace qelora::test
