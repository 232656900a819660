#include "gateways/opcgate/reader.h"

#include <gmock/gmock.h>

#include <limits>
#include <random>

#include "formats/crc16.h"
#include "platform/bytes.h"
#include "support/fake_clock.h"

namespace qelora::opcgate {
namespace {

using namespace std::chrono_literals;
using formats::ModbusStatus;
using formats::ModbusTransfer;

constexpr int kRegisters = 5;

/// The first five in tenths of a percent of the replies.
struct Faults {
  int lost = 0;
  int late = 0;
  int damaged = 0;
  int noisy = 0;
  int twice = 0;
  int least_ms = 1;
  int most_ms = 20;
  int least_late_ms = 0;
  int most_late_ms = 1400;
  int deaf_ms = -1;  ///< After each reply, and while it prepares one. Below 0 it is never deaf.
  int slow_ms = 0;   ///< From the hundredth request on.
  int slow_replies = std::numeric_limits<int>::max();
};

/// A slave that answers in order, and the line to it. It ignores requests for registers that it lacks; the others hold
/// their numbers.
class UnreliableLine : public Reader::Line {
 public:
  UnreliableLine(test::FakeClock& clock, const Faults& faults) : clock_(clock), faults_(faults) {}

  void Send(const QByteArray& request) override {
    const char number = request.at(3);
    if (Happens(faults_.lost) || number >= kRegisters) return;
    if (faults_.deaf_ms >= 0 && clock_.Now() < last_ + 1ms * faults_.deaf_ms) return;
    QByteArray reply = QByteArray::fromHex("01030200") + number;
    reply += platform::BytesOf(formats::Crc16Modbus(reply));
    if (Happens(faults_.damaged)) reply[2] = 0x42;
    last_ = std::max(last_, clock_.Now()) + Between(faults_.least_ms, faults_.most_ms);
    if (++answers_ > 100 && answers_ - 100 <= faults_.slow_replies) last_ += 1ms * faults_.slow_ms;
    if (Happens(faults_.late)) last_ += Between(faults_.least_late_ms, faults_.most_late_ms);
    replies_.emplace(last_, reply);
    if (Happens(faults_.twice)) replies_.emplace(last_ + 50ms, reply);
    if (Happens(faults_.noisy)) replies_.emplace(last_ + 5ms, QByteArray::fromHex("01FF80FEFFC000FF"));
  }

  QByteArray Hear(Reader::Duration patience) override {
    const auto end = clock_.Now() + patience;
    const bool is_heard = !replies_.empty() && replies_.begin()->first <= end;
    clock_.Advance((is_heard ? std::max(replies_.begin()->first, clock_.Now()) : end) - clock_.Now());
    return is_heard ? replies_.extract(replies_.begin()).mapped() : QByteArray();
  }

 private:
  std::chrono::milliseconds Between(int least, int most) {
    return 1ms * std::uniform_int_distribution(least, most)(random_);
  }
  bool Happens(int per_mille) { return Between(0, 999) < 1ms * per_mille; }

  test::FakeClock& clock_;
  const Faults faults_;
  std::mt19937 random_{1};
  int answers_ = 0;
  platform::Clock::SteadyTime last_;
  std::multimap<platform::Clock::SteadyTime, QByteArray> replies_;
};

struct Passes {
  int good_reads = 0;
  int false_reads = 0;
  int reads_of_lost_slave = 0;
  int false_passes_in_a_row = 0;  ///< The most.
  Reader::Duration time = {};
};

/// Reads one register after another, all of them a thousand times.
Passes ReadAll(const Faults& faults, int registers = kRegisters) {
  test::FakeClock clock;
  UnreliableLine line(clock, faults);
  Reader reader(line, clock);
  Passes passes;
  const auto begin = clock.Now();
  for (int pass = 0, false_passes = 0; pass < 1000; ++pass, reader.Rest()) {
    const int false_before = passes.false_reads;
    for (int number = 0; number < registers; ++number) {
      ModbusTransfer transfer{1, formats::ModbusFunction::kReadHoldingRegisters, number, 1};
      reader.Read(transfer);
      passes.reads_of_lost_slave += reader.Unanswered() >= 3;
      if (transfer.status == ModbusStatus::kGood)
        ++(transfer.data[0] == number ? passes.good_reads : passes.false_reads);
    }
    false_passes = passes.false_reads > false_before ? false_passes + 1 : 0;
    passes.false_passes_in_a_row = std::max(passes.false_passes_in_a_row, false_passes);
  }
  passes.time = clock.Now() - begin;
  return passes;
}

TEST(Reader, EachValueIsItsOwnHoweverSlowTheSlaveIsAndWhateverGetsLost) {
  const struct {
    Faults faults;
    int least_good;
    std::chrono::seconds longest_time;
  } lines[] = {{{}, 5000, 160s},
               {{.lost = 10}, 4900, 270s},
               {{.late = 10}, 4900, 500s},
               {{.damaged = 10}, 4900, 270s},
               {{.deaf_ms = 300}, 1500, 120min},
               {{.least_ms = 800, .most_ms = 820}, 5000, 100min},
               {{.lost = 40, .least_ms = 800, .most_ms = 820}, 4750, 120min},
               {{.least_ms = 4600, .most_ms = 4700}, 5000, 10h},
               {{.most_ms = 4700}, 4950, 10h}};
  for (const auto& [faults, least_good, longest_time] : lines) {
    SCOPED_TRACE(testing::Message() << "lost " << faults.lost << ", late " << faults.late << ", damaged "
                                    << faults.damaged << ", at most " << faults.most_ms << " ms");
    const Passes passes = ReadAll(faults);
    EXPECT_EQ(passes.false_reads, 0);
    EXPECT_GE(passes.good_reads, least_good);
    EXPECT_LE(passes.time, longest_time);
  }
}

TEST(Reader, AReplyThatIsSecondsLateMisleadsNobody) {
  for (const int ms : {1500, 1600, 1800, 2000, 5000, 12000}) {
    const Passes passes = ReadAll({.late = 2, .least_ms = 30, .most_ms = 50, .least_late_ms = ms, .most_late_ms = ms});
    EXPECT_EQ(passes.false_reads, 0) << ms;
    EXPECT_GE(passes.good_reads, 4900) << ms;
  }
}

TEST(Reader, ASlaveThatPausesOnceIsSoonReadAgain) {
  for (const int ms : {1900, 2000}) {
    const Passes passes = ReadAll({.slow_ms = ms, .slow_replies = 1});
    EXPECT_EQ(passes.false_reads, 0) << ms;
    EXPECT_LE(passes.time, ReadAll({}).time + 4s) << ms;
  }
}

TEST(Reader, ASlaveThatBecomesSlowGoesOnWithItsOwnValues) {
  for (const int ms : {1000, 1700, 2200, 2500, 3000, 3300, 4500}) {
    for (const int deaf_ms : {-1, 0}) {
      for (const int registers : {1, kRegisters}) {
        const Passes passes = ReadAll({.deaf_ms = deaf_ms, .slow_ms = ms}, registers);
        EXPECT_EQ(passes.false_reads, 0) << ms << " ms, deaf for " << deaf_ms;
        EXPECT_GE(passes.good_reads, 990 * registers) << ms << " ms, deaf for " << deaf_ms;
      }
    }
  }
}

/// A slave whose reply to anything is the same, and comes in pieces.
class LineWithOneReply : public Reader::Line {
 public:
  LineWithOneReply(test::FakeClock& clock, const QByteArray& reply) : clock_(clock), reply_(reply) {}

  void Send(const QByteArray&) override { unsent_ = reply_; }

  QByteArray Hear(Reader::Duration patience) override {
    const QByteArray piece = unsent_.left(2);
    unsent_.remove(0, piece.size());
    if (piece.isEmpty()) clock_.Advance(patience);
    return piece;
  }

 private:
  test::FakeClock& clock_;
  const QByteArray reply_;
  QByteArray unsent_;
};

TEST(Reader, OnlyTheWholeReplyToTheRequestCounts) {
  const struct {
    const char* name;
    const char* reply;
    int value = -1;  ///< None.
    int crc_error = 0;
  } cases[] = {{"its own", "0104020102", 0x0102},    {"another slave's", "0204020001"},
               {"another function's", "0103020002"}, {"a smart sensor's", "010c020003"},
               {"too few bytes", "01040104"},        {"too many bytes", "01040400050005"},
               {"a bad CRC", "0104020006", -1, 1}};
  for (const auto& [name, hex, value, crc_error] : cases) {
    QByteArray reply = QByteArray::fromHex(hex);
    const std::uint16_t crc = formats::Crc16Modbus(reply) + crc_error;
    reply += platform::BytesOf(crc);
    test::FakeClock clock;
    LineWithOneReply line(clock, reply);
    ModbusTransfer transfer{1, formats::ModbusFunction::kReadInputRegisters, 0, 1};
    Reader(line, clock).Read(transfer);
    EXPECT_EQ(transfer.status == ModbusStatus::kGood ? transfer.data[0] : -1, value) << name;
  }
}

TEST(Reader, NoiseAfterAnAnswerIsNotTakenForASecondOne) {
  EXPECT_LE(ReadAll({.noisy = 100}).time, ReadAll({}).time * 1.01);
}

TEST(Reader, AReplyThatComesTwiceMisleadsForOnePassAtMost) {
  for (const int ms : {5, 300}) {
    const Passes passes = ReadAll({.twice = 5, .least_ms = ms, .most_ms = ms + 20});
    EXPECT_GE(passes.good_reads, 4900) << ms;
    EXPECT_LE(passes.false_passes_in_a_row, 1) << ms;
  }
}

TEST(Reader, ALineThatLosesRepliesIsNotTakenForADeadSlave) {
  // Where a fifth is lost, three in a row are 40 times in 5000.
  EXPECT_LE(ReadAll({.lost = 200}).reads_of_lost_slave, 80);
}

TEST(Reader, RegistersThatTheSlaveIgnoresHardlySlowTheOthers) {
  for (const int ignored : {1, 5}) EXPECT_LE(ReadAll({}, kRegisters + ignored).time, 250s) << ignored;
}

}  // namespace
}  // namespace qelora::opcgate
