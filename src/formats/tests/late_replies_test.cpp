#include "formats/late_replies.h"

#include <gmock/gmock.h>

#include <map>
#include <random>

#include "formats/crc16.h"
#include "platform/bytes.h"
#include "support/fake_clock.h"

namespace qelora::formats {
namespace {

using namespace std::chrono_literals;

/// Slave 1, whose registers hold their own numbers. It answers in order, at times late or not at all. Over a line that
/// copies, some replies come again up to 0.7 s later. It may ignore checks, and is then up to 9 s late.
class MoodySlave {
 public:
  explicit MoodySlave(const platform::Clock& clock, bool line_copies = false, bool ignores_checks = false)
      : clock_(clock), line_copies_(line_copies), ignores_checks_(ignores_checks) {}

  void Ask(const ModbusTransfer& request) {
    enum Mood { kPrompt, kSlow, kVerySlow, kDeaf };
    if (mood_left_-- == 0) {
      mood_ = std::discrete_distribution{6, 1, 1, 1}(random_);
      mood_left_ = std::uniform_int_distribution(1, 9)(random_);
    }
    if (mood_ == kDeaf || (ignores_checks_ && request.is_check)) return;
    QByteArray reply = QByteArray::fromHex("0103") + static_cast<char>(2 * request.register_count);
    for (int i = 0; i < request.register_count; ++i) (reply += '\0') += static_cast<char>(request.start_register + i);
    free_ = std::max(free_, clock_.Now()) +
            1ms * std::uniform_int_distribution(10, 10 + (ignores_checks_ ? 4500 : 1200) * mood_)(random_);
    reply += platform::BytesOf(Crc16Modbus(reply));
    replies_.emplace(free_, reply);
    if (line_copies_ && random_() % 4 == 0) {
      replies_.emplace(free_ + 1ms * std::uniform_int_distribution(10, 700)(random_), reply);
    }
  }

  /// All that is asked meanwhile is answered afterwards.
  void PauseFor(platform::Clock::SteadyTime::duration time) { free_ = clock_.Now() + time; }

  /// What it has sent since the last call.
  QByteArray Hear() {
    QByteArray heard;
    const auto end = replies_.upper_bound(clock_.Now());
    for (auto reply = replies_.begin(); reply != end; reply = replies_.erase(reply)) heard += reply->second;
    return heard;
  }

 private:
  const platform::Clock& clock_;
  const bool line_copies_;
  const bool ignores_checks_;
  std::mt19937 random_{55};
  int mood_ = 0;
  int mood_left_ = 0;
  platform::Clock::SteadyTime free_;
  std::multimap<platform::Clock::SteadyTime, QByteArray> replies_;
};

/// Reads one register after another.
void ReadOneAfterAnother(MoodySlave& slave, test::FakeClock& clock, decltype(&LateReplies::Exchange) read,
                         int least_good = 2500) {
  LateReplies late_replies(clock, 1);
  int good = 0;
  for (int i = 0; i < 5000; ++i, clock.Advance(50ms)) {
    if (i % 1000 == 999 && read == &LateReplies::Read) slave.PauseFor(1min);
    ModbusTransfer transfer{1, ModbusFunction::kReadHoldingRegisters, i % 3, 1};
    (late_replies.*read)(transfer, {1, transfer.function, transfer.start_register, 4}, [&](ModbusTransfer& each) {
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
  EXPECT_GT(good, least_good);
}

TEST(LateReplies, NoneIsTakenForThatOfAnotherRequest) {
  test::FakeClock clock;
  MoodySlave slave(clock);
  ReadOneAfterAnother(slave, clock, &LateReplies::Exchange);
}

TEST(LateReplies, NoneThatComesTwiceIsTakenForThatOfAnotherRead) {
  test::FakeClock clock;
  MoodySlave slave(clock, true);
  ReadOneAfterAnother(slave, clock, &LateReplies::Read);
}

TEST(LateReplies, NoneIsTakenForThatOfAnotherReadThoughTheSlaveIgnoresChecks) {
  test::FakeClock clock;
  MoodySlave slave(clock, false, true);
  ReadOneAfterAnother(slave, clock, &LateReplies::Read, 0);
}

TEST(LateReplies, NeitherALostOneNorAMissingRegisterCostsOthersThoughTheSlaveIgnoresChecks) {
  constexpr int kLast = 3;
  for (const bool has_last : {true, false}) {
    test::FakeClock clock;
    LateReplies late_replies(clock, 1);
    int failed = 0;
    int requests = 0;
    for (int i = 0; i < 5000; ++i, clock.Advance(50ms)) {
      ModbusTransfer transfer{1, ModbusFunction::kReadHoldingRegisters, i % (kLast + 1), 1};
      late_replies.Read(transfer, {1, transfer.function, transfer.start_register, 4}, [&](ModbusTransfer& each) {
        const bool is_lost = has_last ? ++requests % 50 == 0 : each.start_register == kLast;
        const bool is_silent = each.is_check || is_lost;
        if (is_silent) clock.Advance(500ms);
        each.status = is_silent ? ModbusStatus::kNoReply : ModbusStatus::kGood;
        each.data_length = is_silent ? 0 : 2;
        each.data[0] = each.start_register;
      });
      failed += transfer.start_register != kLast && transfer.status != ModbusStatus::kGood;
    }
    EXPECT_LE(failed, has_last ? 100 : 20) << "It may take 10 s to find out.";
  }
}

/// Register 2 is the last, and becomes like each of the others in turn.
TEST(LateReplies, ASlaveThatIsSilentAboutMissingRegistersIsStillHeardAboutItsLast) {
  constexpr int kLast = 2;
  test::FakeClock clock;
  LateReplies late_replies(clock, 1);
  int failed = 0;
  for (int i = 0; i < 300; ++i, clock.Advance(50ms)) {
    ModbusTransfer transfer{1, ModbusFunction::kReadHoldingRegisters, i % 3, 1};
    late_replies.Read(transfer, {1, transfer.function, transfer.start_register, 2}, [&](ModbusTransfer& each) {
      const bool is_silent = i == 0 || each.start_register + (each.is_check ? 1 : 0) > kLast;
      each.status = is_silent ? ModbusStatus::kNoReply : ModbusStatus::kGood;
      each.data_length = is_silent ? 0 : 2 * each.register_count;
      each.data[0] = each.start_register < kLast ? each.start_register : i < 9 ? kLast : i / 3 % 2;
    });
    failed += transfer.status != ModbusStatus::kGood;
  }
  EXPECT_LE(failed, 2);
}

}  // namespace
}  // namespace qelora::formats
