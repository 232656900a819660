#include "gateways/opcgate/reader.h"

#include <gmock/gmock.h>

#include <random>

#include "formats/crc16.h"
#include "platform/bytes.h"
#include "support/fake_clock.h"

namespace qelora::opcgate {
namespace {

using namespace std::chrono_literals;
using formats::ModbusStatus;
using formats::ModbusTransfer;

constexpr int kRegisters = 3;

/// What a slave does with requests for registers behind its last.
enum MissingRegisters { kReads, kRefuses, kIgnores };

/// The first four in tenths of a percent of the replies.
struct Faults {
  int late = 0;
  int twice = 0;
  int lost = 0;
  int damaged = 0;  ///< In their byte count.
  int least_ms = 1;
  int unread_registers = 0;  ///< Behind those that are read.
};

/// A slave that answers in order, and the line to it. Registers hold their number and the time.
class UnreliableLine : public Reader::Line {
 public:
  UnreliableLine(test::FakeClock& clock, MissingRegisters behaviour, Faults faults, unsigned seed)
      : clock_(clock), behaviour_(behaviour), faults_(faults), random_(seed) {}

  void Exchange(ModbusTransfer& transfer, Reader::Duration patience) override {
    while (HearsMore(0ms)) continue;
    Answer(transfer);
    const auto end = clock_.Now() + patience;
    QByteArray received;
    while (!ParseRtuReply(received, formats::RtuCarrier::kSerial, transfer) && clock_.Now() < end) {
      received += Receive(end - clock_.Now());
    }
    const bool is_exact = transfer.data_length == 2 * transfer.register_count;
    if (transfer.status == ModbusStatus::kGood && !is_exact) transfer.status = ModbusStatus::kNoReply;
  }

  void BeSilentFor(std::chrono::milliseconds time) { returns_ = clock_.Now() + time; }

  bool HearsMore(Reader::Duration patience) override { return !Receive(patience).isEmpty(); }

 private:
  bool Happens(int per_mille) { return static_cast<int>(random_() % 1000) < per_mille; }
  std::chrono::milliseconds UpTo(int ms) { return 1ms * (random_() % ms); }

  void Answer(const ModbusTransfer& request) {
    const bool is_missing = request.start_register + request.register_count > kRegisters + faults_.unread_registers;
    if (clock_.Now() < returns_ || Happens(faults_.lost) || (is_missing && behaviour_ == kIgnores)) return;
    QByteArray reply = QByteArray::fromHex("0103") + static_cast<char>(2 * request.register_count);
    for (int i = 0; i < request.register_count; ++i) {
      (reply += static_cast<char>(request.start_register + i)) +=
          static_cast<char>(clock_.Now().time_since_epoch() / 1s);
    }
    if (is_missing && behaviour_ == kRefuses) reply = QByteArray::fromHex("018302");
    reply += platform::BytesOf(formats::Crc16Modbus(reply));
    if (faults_.damaged > 0 && Happens(faults_.damaged)) reply[2] = 0x42;
    last_ =
        std::max(last_, clock_.Now()) + 1ms * faults_.least_ms + UpTo(19) + (Happens(faults_.late) ? UpTo(9000) : 0ms);
    replies_.emplace(last_, reply);
    if (Happens(faults_.twice)) replies_.emplace(last_ + 10ms + UpTo(700), reply);
  }

  /// The next reply, or nothing if none comes in time.
  QByteArray Receive(Reader::Duration patience) {
    const auto end = clock_.Now() + patience;
    if (replies_.empty() || replies_.begin()->first > end) return clock_.Advance(patience), QByteArray();
    const auto reply = replies_.extract(replies_.begin());
    clock_.Advance(std::max<Reader::Duration>(reply.key() - clock_.Now(), 0ms));
    return reply.mapped();
  }

  test::FakeClock& clock_;
  const MissingRegisters behaviour_;
  const Faults faults_;
  std::mt19937 random_;
  platform::Clock::SteadyTime last_;
  platform::Clock::SteadyTime returns_;
  std::multimap<platform::Clock::SteadyTime, QByteArray> replies_;
};

/// How many of 1000 reads of one register after another were good.
int CountGoodReads(UnreliableLine& line, const platform::Clock& clock, int registers) {
  Reader reader(line, clock);
  int good = 0;
  for (int i = 0; i < 1000; ++i) {
    ModbusTransfer transfer{1, formats::ModbusFunction::kReadHoldingRegisters, i % registers, 1};
    reader.Read(transfer);
    if (transfer.status != ModbusStatus::kGood) continue;
    ++good;
    EXPECT_EQ(transfer.data[0] >> 8, transfer.start_register) << i;
  }
  return good;
}

TEST(Reader, TakesNoReplyForThatToAnotherReadAndMissesFew) {
  const struct {
    Faults faults;
    int least_good;
    std::chrono::seconds longest_time;
  } lines[] = {{{}, 1000, 40s},
               {{.lost = 10}, 970, 90s},
               {{.damaged = 10}, 970, 90s},
               {{.late = 10}, 970, 200s},
               {{.late = 200}, 950, 30min},
               {{.twice = 250}, 990, 30min},
               {{.twice = 2, .least_ms = 300}, 990, 30min},
               {{.least_ms = 800}, 970, 20min},
               {{.twice = 2, .least_ms = 800}, 970, 40min},
               {{.lost = 10, .least_ms = 800, .unread_registers = 5}, 970, 20min},
               {{.least_ms = 1700}, 970, 40min},
               {{.least_ms = 4700}, 970, 2h}};
  for (const auto& [faults, least_good, longest_time] : lines) {
    for (const auto behaviour : {kReads, kRefuses, kIgnores}) {
      for (unsigned seed = 1; seed <= 5; ++seed) {
        SCOPED_TRACE(testing::Message() << "late " << faults.late << ", twice " << faults.twice << ", lost "
                                        << faults.lost << ", damaged " << faults.damaged << ", at least "
                                        << faults.least_ms << " ms, behaviour " << behaviour << ", seed " << seed);
        test::FakeClock clock;
        const auto begin = clock.Now();
        UnreliableLine line(clock, behaviour, faults, seed);
        EXPECT_GE(CountGoodReads(line, clock, kRegisters), least_good);
        EXPECT_LE(clock.Now() - begin, longest_time);
      }
    }
  }
}

TEST(Reader, AwaitsALostReplyOfASlowSlaveNoLongerThanItIsSlow) {
  for (unsigned seed = 1; seed <= 5; ++seed) {
    test::FakeClock clock;
    const auto begin = clock.Now();
    UnreliableLine line(clock, kReads, {.lost = 40, .least_ms = 800}, seed);
    EXPECT_GE(CountGoodReads(line, clock, kRegisters), 930);
    EXPECT_LE(clock.Now() - begin, 900s);
  }
}

TEST(Reader, ASlaveThatReturnsIsReadAtOnceWhicheverRequestItHearsFirst) {
  for (auto silence = 10000ms; silence < 15000ms; silence += 500ms) {
    test::FakeClock clock;
    UnreliableLine line(clock, kReads, {}, 1);
    Reader reader(line, clock);
    line.BeSilentFor(silence);
    const auto begin = clock.Now();
    ModbusTransfer transfer;
    while (transfer.status != ModbusStatus::kGood) {
      transfer = {1, formats::ModbusFunction::kReadHoldingRegisters, 0, 1};
      reader.Read(transfer);
    }
    EXPECT_LE(clock.Now() - begin, silence + 3s);
  }
}

TEST(Reader, ARegisterThatTheSlaveLacksAndIgnoresCostsOthersNoReply) {
  test::FakeClock clock;
  UnreliableLine line(clock, kIgnores, {}, 1);
  EXPECT_GE(CountGoodReads(line, clock, kRegisters + 1), 745);
}

}  // namespace
}  // namespace qelora::opcgate
