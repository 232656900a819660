#include "formats/late_replies.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "formats/crc16.h"
#include "platform/bytes.h"
#include "support/fake_clock.h"

namespace qelora::formats {
namespace {

using namespace std::chrono_literals;

/// Slave 1, whose registers hold their own numbers. It answers in order, at times late or not at all.
class MoodySlave {
 public:
  explicit MoodySlave(const platform::Clock& clock) : clock_(clock) {}

  void Ask(const ModbusTransfer& request) {
    enum Mood { kPrompt, kSlow, kVerySlow, kDeaf };
    if (mood_left_-- == 0) {
      mood_ = std::discrete_distribution{6, 1, 1, 1}(random_);
      mood_left_ = std::uniform_int_distribution(1, 9)(random_);
    }
    if (mood_ == kDeaf) return;
    QByteArray reply = QByteArray::fromHex("0103") + static_cast<char>(2 * request.register_count);
    for (int i = 0; i < request.register_count; ++i) (reply += '\0') += static_cast<char>(request.start_register + i);
    reply += platform::BytesOf(Crc16Modbus(reply));
    free_ = std::max(free_, clock_.Now()) + 1ms * std::uniform_int_distribution(10, 10 + 1200 * mood_)(random_);
    replies_.emplace(free_, reply);
  }

  /// What it has sent since the last call.
  QByteArray Hear() {
    QByteArray heard;
    const auto end = replies_.upper_bound(clock_.Now());
    for (auto reply = replies_.begin(); reply != end; reply = replies_.erase(reply)) heard += reply->second;
    return heard;
  }

 private:
  const platform::Clock& clock_;
  std::mt19937 random_{55};
  int mood_ = 0;
  int mood_left_ = 0;
  platform::Clock::SteadyTime free_;
  std::multimap<platform::Clock::SteadyTime, QByteArray> replies_;
};

TEST(LateReplies, NoneIsTakenForThatOfAnotherRequest) {
  test::FakeClock clock;
  MoodySlave slave(clock);
  LateReplies late_replies(clock, 1);
  int good = 0;
  for (int i = 0; i < 5000; ++i, clock.Advance(50ms)) {
    ModbusTransfer transfer{1, ModbusFunction::kReadHoldingRegisters, i % 3, 1};
    late_replies.Exchange(transfer, {1, transfer.function, transfer.start_register, 4}, [&](ModbusTransfer& each) {
      slave.Hear();
      slave.Ask(each);
      QByteArray received;
      const auto deadline = clock.Now() + (each.is_check ? 1500ms : 500ms);
      while (!ParseRtuReply(received, RtuCarrier::kSerial, each) && clock.Now() < deadline) {
        clock.Advance(10ms);
        received += slave.Hear();
      }
    });
    if (transfer.status != ModbusStatus::kGood) continue;
    ++good;
    ASSERT_EQ(transfer.data[0], transfer.start_register) << i;
  }
  EXPECT_GT(good, 2500);
}

}  // namespace
}  // namespace qelora::formats
