#include <gtest/gtest.h>

#include <atomic>
#include <set>
#include <stdexcept>

#include "measurements/psucontrol/remote.h"
#include "measurements/psucontrol/tests/simulated_supply.h"
#include "measurements/psucontrol/worker.h"
#include "support/fake_clock.h"
#include "support/wait.h"

static std::atomic<bool> disk_is_busy = false;
static std::atomic<int> writes = 0;

/// In place of the system's, which may take seconds beside a recorder.
extern "C" int fdatasync(int) {
  disk_is_busy.wait(true);
  ++writes;
  return 0;
}

namespace qelora::psucontrol {
namespace {

using test::WaitFor;

TEST(Status, IsDecodedBitByBit) {
  // Regulation 1 and 2, tracking, digital supply, outputs, bits 7 and 8, sound, bit 10.
  const std::pair<unsigned, std::vector<float>> cases[] = {
      {584, {0, 0, 1, 0, 1, 0, 0, 1, 0}},   {2114, {0, 1, 0, 0, 1, 0, 0, 0, 0}},  {0x0BD, {1, 0, 2, 1, 0, 1, 0, 0, 0}},
      {0x110, {0, 0, 0, 2, 0, 0, 1, 0, 0}}, {0x424, {0, 0, 1, 0, 0, 0, 0, 0, 1}},
  };
  for (const auto& [word, fields] : cases) {
    Snapshot snapshot{.state = {.tracking = 1}};
    DecodeStatus(word, snapshot.state);
    const std::vector<float> report = ReportOf(snapshot);
    EXPECT_EQ(std::vector(report.begin() + 4, report.end() - 4), fields) << word;
  }
}

/// The codes of all that is sent between two polls; the supply acknowledges only those in `understood`.
std::string Round(Wishes& wishes, std::string_view understood = "012345678", const std::function<void()>& on_way = {}) {
  std::string sent;
  constexpr std::size_t kFarTooMany = 100;
  while (const std::optional<Wish> wish = sent.size() < kFarTooMany ? wishes.Next() : std::nullopt) {
    if (on_way) on_way();
    const char code = static_cast<char>('0' + static_cast<int>(wish->setting));
    const bool is_understood = understood.find(code) != std::string_view::npos;
    if (is_understood) wishes.NoteSignOfLife();
    wishes.NoteAnswer(*wish, is_understood);
    sent += code;
    if (wish->setting == Setting::kOutputs) sent += wish->value != 0 ? '+' : '-';
  }
  return sent;
}

TEST(Wishes, SwitchOnLastAndOnlyWithAllLimits) {
  Wishes wishes;
  for (const int code : {8, 0, 1, 2, 3, 4, 5, 6}) wishes.Add({Setting{code}, 1});
  EXPECT_EQ(Round(wishes, "0134568"), "465012223");
  wishes.NotePoll(true, false);
  EXPECT_EQ(Round(wishes), "201238+") << "it may have had its power cut when it did not answer";
  wishes.NotePoll(true, true);
  EXPECT_EQ(Round(wishes), "");

  wishes.NotePoll(false, true);
  EXPECT_EQ(Round(wishes), "");
  wishes.Add({Setting::kOutputs, 1});
  EXPECT_EQ(Round(wishes), "01238+");
  wishes.NotePoll(true, false);
  wishes.Add({Setting::kOutputs, 1});
  EXPECT_EQ(Round(wishes), "01238+") << "somebody may have changed them at the supply itself";
}

TEST(Wishes, SwitchASlowSupplyOnAfterItsLimitsHoweverOftenThatIsPressed) {
  test::FakeClock clock;
  Wishes wishes(clock);
  for (const int code : {0, 1, 2, 3, 8}) wishes.Add({Setting{code}, 0});
  Round(wishes);
  wishes.NotePoll(true, false);
  const auto answer_slowly = [&] { clock.Advance(std::chrono::seconds(3)); };
  const auto press_again = [&] {
    answer_slowly();
    wishes.Add({Setting::kOutputs, 1});
  };
  for (const auto& on_way : std::initializer_list<std::function<void()>>{answer_slowly, press_again}) {
    wishes.Add({Setting::kOutputs, 1});
    answer_slowly();  // To a query.
    wishes.NoteSignOfLife();
    EXPECT_EQ(Round(wishes, "01238", on_way), "01238+");
    wishes.Add({Setting::kOutputs, 0});
    EXPECT_EQ(Round(wishes), "8-");
  }
}

TEST(Wishes, SwitchOffFirstWhenTheSupplyAnswersAgain) {
  test::FakeClock clock;
  Wishes wishes(clock);
  for (const int code : {0, 8}) wishes.Add({Setting{code}, 0});
  EXPECT_EQ(Round(wishes, "", [&] { clock.Advance(std::chrono::seconds(3)); }), "8-8-8-")
      << "it may hear again long before it is heard, and then is to get that first";
  EXPECT_TRUE(wishes.NoteSignOfLife());
  clock.Advance(std::chrono::seconds(6));
  EXPECT_FALSE(wishes.NoteSignOfLife()) << "it may refuse that, and must be polled all the same";
  EXPECT_EQ(Round(wishes), "8-0");
}

TEST(Wishes, LetTheSupplyBePolledHoweverFastAHostSendsThem) {
  const std::string all_once = "01238+";
  Wishes wishes;
  const auto repeat = [&] {
    for (const int code : {0, 1, 2, 3, 8}) wishes.Add({Setting{code}, 1});
  };
  repeat();
  EXPECT_EQ(Round(wishes, "01238", repeat), all_once);
  EXPECT_FALSE(wishes.Add({Setting::kOutputs, 1})) << "it must not cut a poll short";
  wishes.NotePoll(true, true);
  EXPECT_FALSE(wishes.Add({Setting::kOutputs, 1}));
  EXPECT_EQ(Round(wishes, "01238", repeat), all_once);

  float volts = 1;
  const auto ramp = [&] { wishes.Add({Setting::kVoltageLimit1, ++volts}); };
  wishes.NotePoll(true, false);
  EXPECT_TRUE(wishes.Add({Setting::kOutputs, 1})) << "it went off by itself";
  EXPECT_EQ(Round(wishes, "01238", ramp), "0001238+");

  const auto switch_off = [&] { wishes.Add({Setting::kOutputs, 0}); };
  wishes.NotePoll(true, true);
  EXPECT_TRUE(wishes.Add({Setting::kOutputs, 0}));
  EXPECT_EQ(Round(wishes, "08", switch_off), "8-08-");
}

TEST(Wishes, SwitchOffAgainWhenTheSupplyMayHaveComeBackOnFromAPowerCut) {
  Wishes wishes;
  for (const int code : {0, 8}) wishes.Add({Setting{code}, 0});
  Round(wishes);
  wishes.NotePoll(true, false);
  wishes.Add({Setting::kVoltageLimit1, 1});
  EXPECT_EQ(Round(wishes, "8"), "08-08-08-") << "a command was left unanswered";
  wishes.NotePoll(true, false);
  wishes.NotePoll(true, true);
  EXPECT_EQ(Round(wishes, "8"), "000") << "somebody has switched on at the supply itself";
}

TEST(Wishes, RepeatTheLimitsWhenTheSupplyExceedsOne) {
  Wishes wishes;
  for (const auto& [code, limit] : {std::pair{0, 10.0f}, {1, -10.0f}, {2, 1.0f}, {3, 0.0f}}) {
    wishes.Add({Setting{code}, limit});
  }
  Round(wishes);
  wishes.NotePoll(true, true);
  wishes.NoteReadings({10.05f, -10.05f, 1.01f, 0.01f});
  EXPECT_EQ(Round(wishes), "");
  wishes.NoteReadings({9, -32, 0.9f, 0});
  EXPECT_EQ(Round(wishes), "0123");
}

TEST(Wishes, LimitsAndOffWaitWhileAllElseLapses) {
  using std::chrono::seconds;
  test::FakeClock clock;
  Wishes wishes(clock);
  for (const int code : {2, 5, 8}) wishes.Restore({Setting{code}, 1});
  EXPECT_EQ(Round(wishes, ""), "555222");
  wishes.NotePoll(false, false);
  clock.Advance(seconds(6));
  wishes.NoteSignOfLife();
  EXPECT_EQ(Round(wishes, "2"), "8-8-8-2");
  EXPECT_EQ(wishes.OwedNextTime(Setting::kBeep), 1);
  wishes.NotePoll(false, false);
  clock.Advance(std::chrono::hours(9));
  EXPECT_EQ(Round(wishes), "8-2") << "nobody knows what that acknowledgement was for";
  wishes.NotePoll(true, true);
  EXPECT_EQ(wishes.OwedNextTime(Setting::kBeep), std::nullopt) << "the supply has told its own";
  EXPECT_EQ(Round(wishes), "8-") << "the status tells that it was missed";
  wishes.NotePoll(true, false);
  wishes.NotePoll(true, true);
  EXPECT_EQ(Round(wishes), "") << "somebody has switched on at the supply itself";
  for (const bool good : {true, false}) wishes.NotePoll(good, false);
  wishes.NotePoll(true, true);
  EXPECT_EQ(Round(wishes), "8-") << "a damaged query has switched on";
  wishes.NotePoll(true, false);

  for (const int code : {2, 8}) wishes.Add({Setting{code}, 1});
  for (int round = 0; round < 4; ++round) {
    clock.Advance(seconds(4));
    EXPECT_EQ(Round(wishes, "2"), "28+28+28+") << "it answers, and whoever switched on still waits";
    wishes.NotePoll(true, false);
  }
  clock.Advance(seconds(5));
  EXPECT_EQ(Round(wishes), "8-") << "it has refused for 21 s";

  wishes.Add({Setting::kOutputs, 1});
  clock.Advance(seconds(6));
  wishes.NoteSignOfLife();
  EXPECT_EQ(Round(wishes), "8-2") << "it was away, whatever it answers first";
}

TEST(Wishes, PressedInVainAreNotForTheNextStart) {
  test::FakeClock clock;
  for (const Setting setting : {Setting::kDigitalSupply, Setting::kOutputs}) {
    for (const float stored : {0, 1}) {
      Wishes wishes(clock);
      wishes.Restore({setting, stored});
      EXPECT_EQ(wishes.OwedNextTime(setting), stored);
      Round(wishes);
      wishes.NotePoll(true, stored != 0);
      wishes.Add({setting, 1});
      EXPECT_EQ(wishes.OwedNextTime(setting), std::nullopt);
      wishes.Add({setting, 0});
      EXPECT_EQ(wishes.OwedNextTime(setting), 0);
    }
  }
}

/// Throws when the port does not open.
std::unique_ptr<platform::SerialLine> OpenLine() {
  auto line = platform::SerialLine::Open(platform::ListSerialPorts()[0], kBaud);
  if (!line) throw std::runtime_error("the supply's port does not open");
  return line;
}

TEST(Device, TakesOverNoAnswerThatDoesNotCount) {
  SimulatedSupply supply("COM1");
  const auto line = OpenLine();
  PsuDevice device(*line);
  for (const auto& [code, value] : {std::pair{0, 4.0f}, {1, -12.5f}, {2, 1.0f}, {3, 0.25f}, {4, 1.0f}, {8, 1.0f}}) {
    EXPECT_TRUE(device.Send({Setting{code}, value}));
  }
  EXPECT_EQ(supply.Changes().join('|').toStdString(), "VSET1 4.000|VSET2 12.500|ISET1 1.000|ISET2 0.250|TRACK1|OUT1");
  EXPECT_TRUE(device.Poll() && device.Poll());
  EXPECT_EQ(supply.Received().last(6).join('|').toStdString(), "IOUT1 |IOUT2 |VOUT1 |VOUT2 |STATUS|STATUS");
  EXPECT_EQ(device.Known().readings, (Values{4, -12.5, 0.4f, 0.125}));

  const std::vector<float> before = ReportOf(device.Known());
  for (const auto& [command, answer] :
       {std::pair{"VOUT1", "09.000\r\n"}, {"VOUT2", "\r\nOK\r\n"}, {"STATUS", "512OK\r\n"}, {"BEEP", "ERROR\r\n"}}) {
    supply.Answer(command, answer);
    EXPECT_FALSE(device.Poll() && device.Send({Setting::kBeep, 1})) << command;
    supply.BehaveAgain();
  }
  EXPECT_EQ(ReportOf(device.Known()), before);
  supply.Answer("MODEL", "LPS-2\r\n");
  EXPECT_FALSE(PsuLink(*line).CheckModel());
}

TEST(Device, EndsItsPollAfterAnyAnswer) {
  SimulatedSupply supply("COM1");
  const auto line = OpenLine();
  PsuDevice device(*line);
  ASSERT_TRUE(device.Poll());
  for (const int most : {0, 1, 2, 3, 4, 5}) {
    const qsizetype before = supply.Received().size();
    EXPECT_FALSE(device.Poll([answers = 0, most]() mutable { return answers++ == most; }));
    EXPECT_EQ(supply.Received().size() - before, most);
  }
}

TEST(Link, ReadsAnAnswerThatGoesOnAfterItsOk) {
  const test::SerialPeer supply("COM1", [rest = QByteArray()](const QByteArray& received) mutable {
    if (received.isEmpty()) return std::exchange(rest, {});
    rest = "LPS-3\r\n";
    return QByteArray("OK\r\n");
  });
  const auto line = OpenLine();
  EXPECT_EQ(PsuLink(*line).CheckModel(), "LPS-3");
}

TEST(Link, WaitsForTheModelBehindASlowSupplysEarlierAnswers) {
  constexpr std::chrono::milliseconds kTimeForEach{700};
  const test::SerialPeer supply(
      "COM1", [kTimeForEach, commands = QByteArray(), busy = QDeadlineTimer()](const QByteArray& received) mutable {
        if (commands.isEmpty()) busy.setRemainingTime(kTimeForEach);
        commands += received;
        if (!busy.hasExpired() || !commands.contains("\r\n")) return QByteArray();
        busy.setRemainingTime(kTimeForEach);
        const bool asks_model = commands.startsWith("MODEL");
        commands.remove(0, commands.indexOf("\r\n") + 2);
        return QByteArray(asks_model ? "LPS-2" : "") + "\r\nOK\r\n";
      });
  const auto line = OpenLine();
  EXPECT_TRUE(PsuLink(*line).SetOutputs(false)) << "\"off\" is sent before the question";
}

/// A worker on a supply that is on, with all it has reported since.
class Line : public testing::Test {
 protected:
  Line() {
    if (!SaveStateFile(kStored)) throw std::runtime_error("no state file");
    worker_.emplace(Worker::Handlers{.on_found = [](const auto&) {},
                                     .on_update =
                                         [this](const Snapshot& known) {
                                           const std::lock_guard lock(mutex_);
                                           reports_.push_back(known);
                                         },
                                     .on_save_failed = [] {}});
  }

  bool WaitForReadings(const Values& readings) {
    return WaitFor([&] {
      const std::lock_guard lock(mutex_);
      return !reports_.empty() && reports_.back().readings == readings;
    });
  }

  static constexpr PsuState kStored{.outputs = 1, .limits = {3, -4, 1, 2}};
  SimulatedSupply supply_{"COM1"};
  std::mutex mutex_;
  std::vector<Snapshot> reports_;
  std::optional<Worker> worker_;
};

TEST_F(Line, ShowsNothingThatTheSupplyDidNotMeasureHoweverItsAnswersAreDisturbed) {
  ASSERT_TRUE(WaitForReadings({3, -4, 0.3f, 0.04f}));
  supply_.DisturbAnswers();
  for (const float volts : {5.0f, 7.0f}) {
    worker_->Want({Setting::kVoltageLimit1, volts});
    EXPECT_TRUE(WaitForReadings({volts, -4, volts / 10, 0.04f})) << volts;
    const qsizetype polled = supply_.Received().size();
    ASSERT_TRUE(WaitFor([&] { return supply_.Received().size() > polled + 60; }));
  }
  const std::lock_guard lock(mutex_);
  for (const auto& [readings, state, has_status] : reports_) {
    EXPECT_TRUE((std::set{0.0f, 3.0f, 5.0f, 7.0f}.contains(readings[kVoltage1]))) << readings[kVoltage1];
    EXPECT_TRUE((std::set{0.0f, 0.3f, 0.5f, 0.7f}.contains(readings[kCurrent1]))) << readings[kCurrent1];
    EXPECT_TRUE((std::set{0.0f, -4.0f}.contains(readings[kVoltage2]))) << readings[kVoltage2];
    EXPECT_TRUE((std::set{0.0f, 0.04f}.contains(readings[kCurrent2]))) << readings[kCurrent2];
  }
}

TEST_F(Line, TellsThatTheOutputsMayBeOnWhileNobodyKnows) {
  ASSERT_TRUE(WaitForReadings({3, -4, 0.3f, 0.04f}));
  const auto wait_for_outputs = [&](int outputs) {
    return WaitFor([&] {
      const std::lock_guard lock(mutex_);
      return reports_.back().state.outputs == outputs;
    });
  };
  worker_->Want({Setting::kOutputs, 0});
  ASSERT_TRUE(wait_for_outputs(0));
  for (const char* command : {"OUT1", "STATUS"}) supply_.Answer(command, "");
  worker_->Want({Setting::kOutputs, 1});
  EXPECT_TRUE(wait_for_outputs(1));
}

TEST_F(Line, SwitchesOffAtOnceAlsoWhileTheDiskIsBusyWhichThenGetsOnlyTheLastState) {
  ASSERT_TRUE(WaitForReadings({3, -4, 0.3f, 0.04f}));
  disk_is_busy = true;
  const int writes_before = writes;
  for (const float volts : {5.0f, 6.0f, 7.0f, 8.0f}) {
    worker_->Want({Setting::kVoltageLimit1, volts});
    EXPECT_TRUE(WaitForReadings({volts, -4, volts / 10, 0.04f}));
  }
  worker_->Want({Setting::kOutputs, 0});
  EXPECT_TRUE(WaitFor([&] { return supply_.Setting("OUT") == 0; }));
  disk_is_busy = false;
  disk_is_busy.notify_all();
  worker_->Finish();
  EXPECT_EQ(LoadStateFile().value().limits[kVoltage1], 8);
  EXPECT_LE(writes - writes_before, 2) << "after a long ramp a kill would leave an old limit";
}

TEST_F(Line, GetsTheLastWordThroughOnceItIsWholeAgain) {
  ASSERT_TRUE(WaitForReadings({3, -4, 0.3f, 0.04f}));
  const struct {
    std::chrono::milliseconds cut;
    float wanted;
    int outputs;
  } cases[] = {{std::chrono::milliseconds(100), 0, 0},
               {std::chrono::seconds(7), 1, 0},  // This "on" has lapsed when the supply hears again.
               {std::chrono::seconds(3), 1, 1}};
  for (const auto& [cut, wanted, outputs] : cases) {
    supply_.CutLine(3, cut);
    worker_->Want({Setting::kOutputs, wanted});
    worker_->Want({Setting::kCurrentLimit1, wanted + 0.5f});
    // So many commands take less than two seconds.
    const qsizetype heard = supply_.Received().size();
    ASSERT_TRUE(WaitFor([&] { return supply_.Received().size() > heard + 16; }));
    EXPECT_EQ(supply_.Setting("ISET1"), wanted + 0.5);
    EXPECT_EQ(supply_.Setting("OUT"), outputs) << cut.count();
  }
  EXPECT_EQ(supply_.Changes().count("OUT1"), 2);
}

}  // namespace
}  // namespace qelora::psucontrol
