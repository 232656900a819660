#include <QClipboard>
#include <cmath>

#include "measurements/dcgauge/main_dialog.h"
#include "measurements/dcgauge/texts.h"
#include "platform/waiting.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/devices/devices.h"
#include "support/input.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/remote/remote_window.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::dcgauge {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(dcgauge, .settings_file = "dcg01.cfg", .block_size = 616, .copy_data_code = 3,
                           .family = frame::Family::kFrame, .probe = {604, 2});

TEST(Averager, GivesReadingsOfTheRightBlocks) {
  const struct {
    Averaging averaging;
    bool slow;
    int blocks;
    std::vector<double> means;  // when block n holds the number n, from 1
  } cases[] = {
      {Averaging::kFast, false, 2, {1, 2}},
      {Averaging::kSlow, false, 25, {5.5, 15.5}},
      {Averaging::kVerySlow, false, 125, {50.5, 60.5, 70.5}},
      {Averaging::kSlow, true, 2, {1, 2}},
      {Averaging::kVerySlow, true, 25, {10, 20}},
  };
  for (const auto& [averaging, slow, blocks, expected] : cases) {
    Averager averager(averaging, slow);
    std::vector<double> means;
    for (int n = 1; n <= blocks; ++n) {
      if (const auto reading = averager.Take(std::vector<float>(4, n), 0)) means.push_back(reading->mean);
    }
    EXPECT_EQ(means, expected);
  }
}

TEST(Averager, KeepsASmallRippleOnALargeConstantAndLeavesOutBadBlocks) {
  Averager averager(Averaging::kSlow, false);
  std::optional<Averager::Reading> reading;
  for (int n = 0; n < 10; ++n) {
    // Half of the variance lies within the blocks and half between them.
    std::vector<float> block(2500, n < 8 ? (n % 2 ? 5.001f : 4.999f) : NAN);
    for (std::size_t i = 0; i < block.size(); ++i) block[i] += i % 2 ? 0.001f : -0.001f;
    reading = averager.Take(block, n < 8 ? 0 : 1);
  }
  ASSERT_TRUE(reading);
  EXPECT_NEAR(reading->mean, 5, 1e-6);
  EXPECT_NEAR(reading->deviation, 0.001414, 1e-6);
  EXPECT_EQ(reading->read_result, 1);

  reading = Averager(Averaging::kFast, false).Take(std::vector<float>(10), -14);
  EXPECT_TRUE(std::isinf(reading->mean));
  EXPECT_LT(reading->read_result, 0);
}

TEST(Texts, RoundTheDeviationAndNameTheMeter) {
  const std::pair<double, const char*> deviations[] = {
      {0.034, "ско    0.03"}, {0.0123, "ско   0.012"}, {1.37, "ско     1.4"},
      {150, "ско     150"},   {250, "ско     300"},    {0, "ско       0"},
  };
  for (const auto& [deviation, text] : deviations) EXPECT_EQ(DeviationText(deviation), text) << deviation;
  EXPECT_EQ(TitleFor("мА"), "Амперметр постоянного тока - ");
  EXPECT_EQ(TitleFor("°C"), "Температура - ");
  EXPECT_EQ(TitleFor("Па"), "Измеритель постоянного значения - ");
}

class Dcgauge : public testing::Test {
 protected:
  Dcgauge() {
    SaveSensors(3, "В", 1);
    client_.emplace();
  }

  Rig rig_{RigModule{.inputs = {Sum({Dc(5), Sine(1000, 0.0003)}), Dc(-2.5), Dc(1.25)}}};
  std::optional<Client> client_;
};

TEST_F(Dcgauge, ShowsTheMeanAndTheRipple) {
  RunningDialog<MainDialog> meter;
  EXPECT_TRUE(WaitForText(Control(meter, "value"), "5.0000"));
  EXPECT_EQ(TextOf(Control(meter, "deviation")), "ско  0.0002");
  EXPECT_EQ(meter.windowTitle(), "Вольтметр постоянного тока - Sensor 1");

  Click(Control(meter, "averaging"));
  ASSERT_TRUE(ChooseMenuEntry(1));
  Choose(Control<QComboBox>(meter, "channel"), 1);
  EXPECT_TRUE(WaitForText(Control(meter, "value"), "-2.5000"));
  EXPECT_EQ(CountInJournal("Переходим на канал - Sensor 2"), 1);
  EXPECT_EQ(CountInJournal("Переходим на усреднение с кодом =  1"), 1);
  Click(Control(meter, "value"));
  EXPECT_EQ(QGuiApplication::clipboard()->text().replace(',', '.'), "-2.5000");
}

TEST_F(Dcgauge, FollowsItsChannelThroughChangesOfTheList) {
  std::optional<Publisher> first(std::in_place, "First", 10), second(std::in_place, "Second", 10);
  std::optional<RunningDialog<MainDialog>> meter(std::in_place);
  Choose(Control<QComboBox>(*meter, "channel"), client_->WaitForChannel("Second"));
  EXPECT_EQ(TextOf(Control(*meter, "value")), "") << "before the first sample";
  EXPECT_EQ(meter->settings().averaging, Averaging::kSlow);
  const auto comes_to_show = [&](float level) {
    return WaitFor([&] {
      second->Append(std::vector<float>(10, level));
      return NumberIn(Control(*meter, "value")) == level && NumberIn(Control(*meter, "deviation")) == 0;
    });
  };
  EXPECT_TRUE(comes_to_show(7));

  first.reset();
  EXPECT_TRUE(WaitFor([&] { return meter->settings().channel == 3; }));
  EXPECT_TRUE(comes_to_show(8));
  second.reset();
  EXPECT_TRUE(WaitForText(Control(*meter, "value"), ""));

  const Publisher in_its_place("Third", 10);
  std::optional<Client> keeps_its_number(std::in_place);  // So that the next copy has the same settings file.
  meter.reset();
  meter.emplace();
  EXPECT_TRUE(WaitForReading(Control(*meter, "value"), 1.25, 1e-4)) << "the nearest input, until the channel comes";
  keeps_its_number.reset();
  second.emplace("Second", 10);
  EXPECT_TRUE(comes_to_show(9));
}

TEST_F(Dcgauge, AnAverageEndsWithItsUnitButNotWhenASensitivityChangesInItsLastDigit) {
  Publisher source("Source", 1000, "mV", 32'768);
  const int index = client_->WaitForChannel("Source");
  RunningDialog<MainDialog> meter;
  Choose(Control<QComboBox>(meter, "channel"), index);
  meter.Edit([](Settings& s) { s.averaging = Averaging::kVerySlow; });
  source.Append(std::vector(12'000, 7.0f));
  ASSERT_TRUE(WaitForReading(Control(meter, "value"), 7, 0));
  const float range = std::nextafter(32'768.f, 0.f);
  source.VrtChnInfo(0, "Source", "mV", 1000, range, 1, 0.001f);
  ASSERT_TRUE(WaitFor([&] { return meter.channels()[index].max_level == range; }));
  source.Append(std::vector(3000, 17.0f));
  EXPECT_TRUE(WaitForReading(Control(meter, "value"), 10, 1.1)) << "3 of its 10 s";

  source.Append(std::vector(200, 17.0f));
  source.VrtChnInfo(0, "Source", "Па", 1000, range, 1, 0.001f);
  source.Append(std::vector(200, 28.0f));
  EXPECT_TRUE(WaitForReading(Control(meter, "value"), 28, 0));
  const QWidget& deviation = Control(meter, "deviation");
  EXPECT_EQ(TextOf(deviation), "") << "The next average is 10 s away.";
  EXPECT_TRUE(WaitFor([&] {
    source.Append(std::vector(500, 28.0f));
    return !TextOf(deviation).isEmpty();
  }));
  EXPECT_EQ(TextOf(deviation), "ско       0") << "It has nothing from before.";
}

/// Lets something happen between the moment at which it reads the list and that at which its reader does.
class HeldUpDialog : public MainDialog {
 public:
  std::function<void()> meanwhile;

 private:
  void OnServerModify(int reason) override {
    if (meanwhile) std::exchange(meanwhile, nullptr)();
    MainDialog::OnServerModify(reason);
  }
};

/// Once it is asked to, its reader is busy with a block until it may go on, and then until `meanwhile` has ended.
class BusyDialog : public MainDialog {
 public:
  explicit BusyDialog(std::function<void()> meanwhile) : meanwhile_(std::move(meanwhile)) {}

  std::atomic<bool> is_asked = false, is_busy = false, may_go_on = false;

 private:
  std::optional<Reading> Measure(Averager&, frame::ChannelRecord&) override {
    if (is_asked.exchange(false)) {
      is_busy = true;
      platform::PollUntil([this] { return may_go_on.load(); }, kPatience);
      meanwhile_();
    }
    return std::nullopt;
  }

  std::function<void()> meanwhile_;
};

TEST_F(Dcgauge, IsOnThePickedChannelThoughTheListShiftsWhileItsReaderComesToAStop) {
  Publisher first("First", 10);
  const Publisher second("Second", 10), third("Third", 10);
  RunningDialog<BusyDialog> meter([&] { first.DeleteVirtualChannel(0, 1); });
  const int picked = client_->WaitForChannel("Second");
  meter.is_asked = true;
  ASSERT_TRUE(WaitFor([&] { return meter.is_busy.load(); }));
  meter.Edit([&](Settings& s) {
    s.channel = picked;
    s.channel_id = frame::kUnknownChannelId;
    meter.may_go_on = true;
  });
  EXPECT_TRUE(meter.windowTitle().endsWith("Second")) << meter.windowTitle().toStdString();
  EXPECT_TRUE(WaitFor([&] { return meter.settings().channel == picked - 1; }));
  EXPECT_TRUE(meter.windowTitle().endsWith("Second")) << meter.windowTitle().toStdString();
}

TEST_F(Dcgauge, GoesOnWithAPublisherThatIsStartedAgainAndNotWithItsTwin) {
  constexpr int kId = 77;
  LivePublisher twin("Twin", 1000, [](std::int64_t) { return 3.0f; });
  std::optional<LivePublisher> chosen;
  const auto publish = [&](float level) { chosen.emplace("Chosen", 1000, [=](std::int64_t) { return level; }); };
  publish(7);
  for (LivePublisher* each : {&twin, &*chosen}) each->SetID(0, kId);
  RunningDialog<HeldUpDialog> meter;
  Choose(Control<QComboBox>(meter, "channel"), client_->WaitForChannel("Chosen"));
  EXPECT_TRUE(WaitForReading(Control(meter, "value"), 7, 0));
  chosen.reset();
  EXPECT_TRUE(WaitForText(Control(meter, "value"), ""));

  publish(8);
  meter.meanwhile = [&] { chosen->SetID(0, kId); };
  EXPECT_TRUE(WaitForReading(Control(meter, "value"), 8, 0));
  EXPECT_EQ(meter.settings().channel, client_->FindChannelByName("Chosen"));
}

TEST_F(Dcgauge, StartsOnItsChannelThoughTheListHadShiftedJustBeforeItsEnd) {
  std::optional<Publisher> first(std::in_place, "First", 1000);
  LivePublisher twin("Twin", 1000, [](std::int64_t) { return 3.0f; });
  LivePublisher second("Second", 1000, [](std::int64_t) { return 7.0f; });
  for (LivePublisher* each : {&twin, &second}) ASSERT_EQ(each->SetID(0, 77), 0);
  const LivePublisher third("Third", 10, [](std::int64_t) { return 8.0f; });
  std::optional<RunningDialog<MainDialog>> meter(std::in_place);
  Choose(Control<QComboBox>(*meter, "channel"), client_->WaitForChannel("Second"));
  first.reset();
  // Without the event loop, in which the meter would hear of it.
  ASSERT_TRUE(platform::PollUntil([&] { return !client_->FindChannelByName("First"); }, kPatience));
  const Client keeps_its_number;  // So that the next copy has the same settings file.
  meter.reset();
  meter.emplace();
  EXPECT_TRUE(WaitForReading(Control(*meter, "value"), 7, 0));
  EXPECT_EQ(meter->settings().averaging, Averaging::kFast) << "which the other one is too slow for";
}

TEST_F(Dcgauge, IsBackOnItsChannelAfterARecordWhoseChannelWasChosen) {
  std::optional<RunningDialog<MainDialog>> meter(std::in_place);
  const auto choose = [&](int channel) { Choose(Control<QComboBox>(*meter, "channel"), channel); };
  choose(1);
  EXPECT_TRUE(WaitForReading(Control(*meter, "value"), -2.5, 1e-3));
  const LaggingRecord record(*client_, "Tone1");
  server::ServerInfoS& server = client_->PointAllInfo();
  for (const bool closes_meanwhile : {false, true}) {
    server.ReaderMode = server::PlaybackMode::kEnter;
    ASSERT_TRUE(WaitFor([&] { return meter->channels()[0].name == "Tone1"; }));
    choose(0);
    Panel panel;
    ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
    panel.SendSettings(panel.RequestSettings().data);
    EXPECT_TRUE(meter->windowTitle().endsWith(" - Tone1")) << qPrintable(meter->windowTitle());
    if (closes_meanwhile) meter.reset();
    server.ReaderMode = server::PlaybackMode::kLeave;
    ASSERT_TRUE(WaitFor([&] { return client_->IsFileGPS() == 0; }));
    if (closes_meanwhile) meter.emplace();
    EXPECT_TRUE(WaitForReading(Control(*meter, "value"), -2.5, 1e-3));
  }
}

TEST_F(Dcgauge, IsOnALiveChannelAfterTheRecordInWhichItWasFirstStarted) {
  const LaggingRecord record(*client_, "Tone1");
  ASSERT_TRUE(WaitFor([&] { return client_->IsFileGPS() == 2; }));
  std::optional<RunningDialog<MainDialog>> first(std::in_place);
  Choose(Control<QComboBox>(*first, "channel"), 1);
  Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  panel.SendSettings(panel.RequestSettings().data);
  EXPECT_TRUE(first->windowTitle().endsWith(" - Tone2")) << qPrintable(first->windowTitle());
  std::optional<RunningDialog<MainDialog>> second(std::in_place);
  EXPECT_TRUE(second->windowTitle().endsWith(" - Tone1")) << qPrintable(second->windowTitle());
  first.reset();
  first.emplace();
  client_->PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  EXPECT_TRUE(WaitForReading(Control(*first, "value"), 5, 1e-3)) << "after its settings were stored in the record";
  EXPECT_TRUE(WaitForReading(Control(*second, "value"), 5, 1e-3));
}

TEST_F(Dcgauge, TurnsToTheChannelThatABlockNamesWhereverItStands) {
  constexpr int kId = 77;
  std::optional<Publisher> first(std::in_place, "First", 1000);
  std::optional<LivePublisher> second(std::in_place, "Second", 1000, [](std::int64_t) { return 8.0f; });
  ASSERT_EQ(second->SetID(0, kId), 0);
  RunningDialog<MainDialog> meter;
  Choose(Control<QComboBox>(meter, "channel"), client_->WaitForChannel("First"));
  const auto name_second = [&] { meter.Edit([](Settings& s) { s.channel_id = kId; }); };
  first.reset();
  client_->WaitForNoChannel("First");
  EXPECT_TRUE(WaitForText(Control(meter, "value"), ""));
  name_second();
  EXPECT_TRUE(WaitForReading(Control(meter, "value"), 8, 0)) << "in the place of the one that is away";
  Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  EXPECT_TRUE(panel.Edit<Settings>([](Settings& s) { ++s.channel; }));
  EXPECT_TRUE(meter.windowTitle().endsWith(" - Second")) << "by a block that was made beside the other one";

  Choose(Control<QComboBox>(meter, "channel"), 0);
  EXPECT_TRUE(WaitForReading(Control(meter, "value"), 5, 0));
  second.reset();
  client_->WaitForNoChannel("Second");
  name_second();
  EXPECT_TRUE(meter.windowTitle().endsWith(" - Sensor 1")) << "which stands in until the other one comes";
  second.emplace("Second", 1000, [](std::int64_t) { return 9.0f; });
  ASSERT_EQ(second->SetID(0, kId), 0);
  EXPECT_TRUE(WaitForReading(Control(meter, "value"), 9, 0));
}

TEST_F(Dcgauge, MeasuresNoLiveChannelForAHostThatHasOnlyChosenOneOfARecord) {
  const LaggingRecord record(*client_);
  ASSERT_TRUE(WaitFor([&] { return client_->IsFileGPS() == 2; }));
  const RemoteWindow::Reach reach;
  bool has_other = false;
  HostedProgram meter("dcgauge");
  ASSERT_TRUE(meter.ShowUnit(true));
  meter.SetParam(-1, 2);
  meter.SetParam(0, 1);
  RemoteWindow window(meter.ProcessId());
  ASSERT_TRUE(WaitFor([&] { return window.Text("").value_or("").endsWith(" - Tone2"); }));
  client_->PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(WaitFor([&] { return client_->IsFileGPS() == 0; }));
  meter.SetParam(-2, 1);
  meter.SetParam(0, 2);
  QObject::connect(&meter, &unit::UnitHost::ResultReceived,
                   [&](const unit::UnitResult& result) { has_other |= result.kind == 0; });
  for (int i = 0; i < 5; ++i) EXPECT_TRUE(meter.WaitForValue(1.25, 1e-4, 1));
  EXPECT_FALSE(has_other);
}

TEST_F(Dcgauge, ServesManyChannelsForAHostAndASlowOneHoldsNobodyUp) {
  Publisher slow("Slow", 10);
  const RemoteWindow::Reach reach;
  HostedProgram meter("dcgauge");
  meter.SetParam(-1, 2);
  meter.SetParam(0, 0);
  meter.SetParam(-2, 1);
  meter.SetParam(0, client_->WaitForChannel("Slow"));
  meter.SetParam(-2, 7);  // no such record
  meter.SetParam(-5, 2);
  // The slow channel is still silent.
  for (int i = 0; i < 15; ++i) ASSERT_TRUE(meter.WaitForValue(1.25, 1e-4, 2));
  meter.DropResults();
  EXPECT_NEAR(meter.NextResult(0).at(0), 5, 5e-5);
  slow.Append(std::vector<float>(1000, 3));
  EXPECT_TRUE(meter.WaitForValue(3, 0, 1));

  meter.SetParam(-3, 0);
  meter.SetParam(0, 1);
  ASSERT_TRUE(meter.WaitForValue(-2.5, 1e-4, 2));
  int from_stopped = 0;
  const auto counting = QObject::connect(&meter, &unit::UnitHost::ResultReceived,
                                         [&](const unit::UnitResult& result) { from_stopped += result.kind == 0; });
  meter.DropResults();
  for (int i = 0; i < 3; ++i) ASSERT_TRUE(meter.WaitForValue(-2.5, 1e-4, 2));
  QObject::disconnect(counting);
  EXPECT_EQ(from_stopped, 0);
  meter.SetParam(-4, 0);
  EXPECT_TRUE(meter.WaitForValue(5, 5e-5, 0));
  EXPECT_EQ(CountInJournal("Установка текущего индекса канала"), 1);

  ASSERT_TRUE(meter.ShowUnit(true));
  meter.SetParam(-2, 0);
  RemoteWindow window(meter.ProcessId());
  EXPECT_TRUE(window.WaitForText("deviation", "ско  0.0002"));
  EXPECT_EQ(window.Text("value"), "5.0000");
}

TEST(DcgaugeChannel, IsTheModulesThatComeInARecordWhichWasOpenedOnTheDemonstration) {
  const Rig rig(std::vector<RigModule>{});
  RunningDialog<MainDialog> window;
  const auto measures = [&](const char* name) { return WaitFor([&] { return window.windowTitle().endsWith(name); }); };
  ASSERT_TRUE(measures("Demo 1"));
  for (const char* then : {"Demo 1", "Tank"}) {
    const LaggingRecord record(window.port());
    ASSERT_TRUE(measures("Tone1"));
    if (then == QString("Tank")) rig.Rewrite({.inputs = {Dc(1)}, .channels = {{"Tank"}}});
    window.port().PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
    EXPECT_TRUE(measures(then));
  }
}

TEST(DcgaugeChannel, OfARecordIsMeasuredFromItsStartAlsoInAnotherUnitThanThatOfTheRecordBefore) {
  const Rig rig({.inputs = {Dc(1)}});
  RunningDialog<MainDialog> window;
  window.Edit([](Settings& s) { s.averaging = Averaging::kSlow; });
  server::ServerInfoS& server = window.port().PointAllInfo();
  for (const char* unit : {"mV", "g"}) {
    LaggingRecord record(window.port(), QString("Tone1\nCONVERT ") + unit);
    ASSERT_TRUE(record.PlayToEnd(3));
    ASSERT_TRUE(WaitFor([&] { return server.ReaderCommand == server::PlaybackCommand::kIdle; }));
    EXPECT_EQ(window.channels()[0].unit, unit);
    EXPECT_TRUE(WaitFor([&] { return TextOf(Control(window, "deviation")) != ""; })) << "its last second, in " << unit;
  }
}

TEST(DcgaugeChannel, IsTheOneThatItsHostNamedBeforeTheModulesWereThere) {
  const Rig rig(std::vector<RigModule>{});
  const RigModule first{.serial = 3, .inputs = {Dc(1)}, .dac_outputs = 1};
  const RigModule second{.serial = 5, .inputs = {Dc(2), Dc(3), Dc(4)}};
  std::deque<HostedProgram> meters;
  for (int channel = 0; channel < 4; ++channel) meters.emplace_back("dcgauge").SetParam(0, channel);
  for (HostedProgram& meter : meters) ASSERT_FALSE(meter.NextResult().empty());
  const auto read = [&](std::initializer_list<int> millivolts) {
    for (auto meter = meters.begin(); const int expected : millivolts) EXPECT_TRUE(meter++->WaitForValue(expected, 1));
  };
  rig.Rewrite(first);
  read({1000, 1000, 1000, 1000});
  const Publisher stands_there_meanwhile("Result", 1000);
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  Client().WaitForChannel("Генератор 1");
  rig.Rewrite({first, second});
  read({1000, 2000, 3000, 4000});
}

TEST(DcgaugeChannel, IsTheModulesWhenTheyComeAfterTheDemonstration) {
  const Rig rig(std::vector<RigModule>{});
  const Client keeps_the_server;
  std::optional<RunningDialog<MainDialog>> closed(std::in_place);
  const RunningDialog<MainDialog> open;
  const auto both_measure = [&](const QString& name) {
    return WaitFor([&] { return open.windowTitle().endsWith(name) && closed->windowTitle().endsWith(name); });
  };
  ASSERT_TRUE(both_measure("Demo 1"));
  Choose(Control<QComboBox>(*closed, "channel"), "Demo 2");
  ASSERT_TRUE(WaitFor([&] { return closed->windowTitle().endsWith("Demo 2"); }));
  closed.reset();
  rig.Rewrite({.inputs = {Dc(1)}, .channels = {{"Tank"}}});
  closed.emplace();
  EXPECT_TRUE(both_measure("Tank"));
}

}  // namespace
}  // namespace qelora::dcgauge
