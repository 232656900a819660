// A recorder's card over the Ethernet, beside the recorder's measuring.

#include <QFile>
#include <numeric>

#include "links/helpers.h"
#include "qxadc/card_records.h"
#include "qxadc/file_blocks.h"
#include "support/client/client.h"

namespace qelora::test {
namespace {

using namespace qxadc;
using namespace std::chrono_literals;

constexpr int kType = 19;
constexpr int kNumber = 67;
constexpr double kRateHz = 2'500;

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

  void WriteNumbers() const {
    std::vector<std::int32_t> numbers(kFileBytes / 4);
    std::iota(numbers.begin(), numbers.end(), 0);
    const QByteArrayView bytes = platform::BytesOf(numbers);
    WriteFile(card_ + "/long.bin", QByteArray::fromRawData(bytes.data(), bytes.size()));
  }

  /// Reads the file of numbers, and counts those that are right. Every so often it does something else.
  std::int64_t Copy(std::chrono::milliseconds pause, const std::function<void()>& something_else) {
    Send(CommandCode::kReadFile, "LONG.BIN");
    EXPECT_EQ(Receive().status, 0);
    std::int64_t count = 0;
    int blocks = 0;
    for (CardCommand block = Receive(); block.length > 0; block = Receive()) {
      if (++blocks % 40'000 == 0) something_else();
      if (count * 4 >= kFileBytes / 2) RunEventsFor(std::exchange(pause, 0ms));
      for (const std::int32_t number : Unpack<std::array<std::int32_t, kPayloadBytes / 4>>(block)) {
        if (number != count || count * 4 == kFileBytes) return count;
        ++count;
      }
    }
    Receive();
    return count;
  }

  static constexpr std::int64_t kFileBytes = std::int64_t{kPayloadBytes} * 400'000;

  std::deque<CardCommand> replies_;
  const QString card_ = [] {
    WriteFile(ScratchPath("card/info.adc"), "");
    EXPECT_TRUE(QFile(WriteFile(ScratchPath("card/long.bin"), "")).resize(4'000'000'000));
    return ScratchPath("card");
  }();
  const CommandTrace trace_;
  RigModule Module(const QString& wire_keys = "") const {
    return OnEthernet({.type = kType,
                       .rate_hz = kRateHz,
                       .bits = 32,
                       .inputs = {Ramp()},
                       .more_keys = QString(R"("gps": {}, "card": {"folder": "%1"})").arg(card_)},
                      OwnAddress(), trace_.Key() + wire_keys);
  }
  const Rig rig_{Module()};
};

TEST_F(RecorderOnEthernet, ALongFileIsCopiedBesideTheServerAndSynchronizationAndItsReaderMayPause) {
  const auto polls = [this] {
    return std::ranges::count(trace_.Commands(), 773, [](const QByteArray& command) { return WordAt(command, 0); });
  };
  WriteNumbers();
  Client client;
  const int channel = client.WaitForChannel("Sig_1_1");
  const Process synchronization("Synchronization");  // It polls the receiver.
  ASSERT_TRUE(WaitFor([&] { return polls() > 50; }));
  double read_s = client.WaitSeconds(channel, 0.1);
  std::vector<float> samples;
  // The server's ring holds less than a copy may take.
  const auto read_on = [&] {
    const double now_s = client.WaitSeconds(channel, 0.1);
    std::ranges::copy(client.ReadAt(channel, now_s, std::lround((now_s - read_s) * kRateHz)),
                      std::back_inserter(samples));
    read_s = now_s;
  };

  ASSERT_EQ(QxExclusive1Open(kType, kNumber), kOk);
  const auto polls_before = polls();
  for (const auto pause : {0ms, 5000ms}) {
    EXPECT_EQ(Copy(pause, read_on) * 4, kFileBytes);
  }
  EXPECT_EQ(polls(), polls_before);
  ASSERT_EQ(QxExclusive1Close(kType, kNumber), kOk);

  read_on();
  const auto count_at = [&, count = std::ranges::max(samples) / 32767](std::size_t n) {
    return std::lround(samples[n] / count);
  };
  for (std::size_t n = 0; n < samples.size(); ++n) ASSERT_EQ(count_at(n), (count_at(0) + n) % 32768) << n;
}

TEST_F(RecorderOnEthernet, ACopyThatIsGivenUpHoldsUpNobodyAndTheInputIsMeasuredOn) {
  ASSERT_EQ(AdcStart(kType, kNumber), kOk);
  const int changes = BlockOf(kType, kNumber).change_counter;
  ASSERT_EQ(QxExclusive1Open(kType, kNumber), kOk);
  for (const CommandCode next : {CommandCode::kListCard, CommandCode::kReadFile}) {
    Send(CommandCode::kReadFile, "LONG.BIN");
    for (int reply = 0; reply < 100; ++reply) Receive();
    RunEventsFor(1s);
    replies_.clear();
    Send(next, "LONG.BIN");
    EXPECT_EQ(Receive().code, next);
  }
  ASSERT_EQ(QxExclusive1Close(kType, kNumber), kOk);
  DeviceInfoBlock block;
  EXPECT_EQ(QxGetInfo(kType, kNumber, &block), kOk);
  FirstWords(kType, kNumber, BlockOf(kType, kNumber).adc_position + 1000);
  EXPECT_EQ(BlockOf(kType, kNumber).change_counter, changes);
}

TEST_F(RecorderOnEthernet, ACutInAFileIsNoticedThoughNobodyReadsOnAndMakesItNoForeignModule) {
  ASSERT_EQ(AdcStart(kType, kNumber) | QxExclusive1Open(kType, kNumber), kOk);
  Send(CommandCode::kReadFile, "LONG.BIN");
  for (int reply = 0; reply < 100; ++reply) Receive();
  RunEventsFor(1s);  // What is not read holds the module back.
  rig_.Rewrite(Module(R"(, "down": true)"));
  ASSERT_TRUE(WaitFor([] { return QxnetGetReady(kType, kNumber) != kLinkReady; }));
  rig_.Rewrite(Module());
  ASSERT_TRUE(WaitFor([] { return QxnetGetReady(kType, kNumber) == kLinkCommandLost; }));
  ASSERT_TRUE(WaitFor([] { return QxnetGetReady(kType, kNumber) != kLinkCommandLost; }));
  EXPECT_TRUE(WaitFor([] { return QxnetGetReady(kType, kNumber) == kLinkReady; }));
}

}  // namespace
}  // namespace qelora::test
