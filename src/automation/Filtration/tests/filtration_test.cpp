#include <QClipboard>
#include <QHeaderView>
#include <QTest>
#include <QTimer>
#include <cmath>
#include <csignal>

#include "activex/levelbar/level_delegate.h"
#include "automation/Filtration/main_dialog.h"
#include "dsp/statistics.h"
#include "platform/numbers.h"
#include "platform/text.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/rig.h"

namespace qelora::filtration {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(Filtration, .settings_file = "chainflow01.cfg", .block_size = 60'624, .copy_data_code = 0,
                           .family = frame::Family::kFrame, .probe = {604, 3});

class Filtration : public testing::Test {
 protected:
  enum Input { k1000Hz, k2000Hz, kSensor, kOneVolt, kTwoVolts, kThreeVolts };

  static void Choose(QWidget& window, const QString& list, int index) {
    test::Choose(Control<QComboBox>(window, list), index);
  }
  static void SetSource(FilterRecord& record, int channel) {
    record.channel = channel;
    record.channel_id = frame::kUnknownChannelId;
  }
  /// The next `count` samples once the filter has had this long to settle.
  std::vector<float> Settled(const QString& name, double seconds = 0.3, int count = 5000) {
    const int channel = client_.WaitForChannel(name);
    return client_.ReadAt(channel, client_.CurrentTime(0) + seconds + count / 25'000.0, count);
  }
  /// Of a tone that had a peak of 1000.
  double GainDb(const QString& name, double seconds = 0.3) {
    return 20 * std::log10(Rms(Settled(name, seconds)) * std::sqrt(2) / 1000);
  }

  Rig rig_{RigModule{.bits = 32,
                     .inputs = {Sine(1000, 1), Sine(2000, 1), Sine(159.155, 0.1), Dc(1), Dc(2), Dc(3)},
                     .channels = {{"1000 Hz"}, {"2000 Hz"}, {"Sensor", "g", 0.1}}}};
  Client client_;
};

/// What the chart shows at a frequency, between its two nearest points.
double PreviewDb(glchart::CGlchartCtrl& chart, double hz) {
  chart.PushDataToClipBoard();
  std::vector<double> before;
  for (const QString& line : QGuiApplication::clipboard()->text().split('\n')) {
    const std::vector<double> point = platform::LeadingNumbers(line);
    if (point.size() < 2) continue;
    if (point[0] >= hz && !before.empty())
      return std::lerp(before[1], point[1], (hz - before[0]) / (point[0] - before[0]));
    before = point;
  }
  return NAN;
}

TEST_F(Filtration, ALowPassHasItsSlopeInTheChannelAndInThePreview) {
  RunningDialog<MainDialog> window;
  auto& table = Control<CFilterTable>(window, "filters");
  Click(Control(window, "low_pass_on"));
  Type(Control(window, "low_pass"), "1e9");
  EXPECT_EQ(TextOf(Control(window, "low_pass")), "12499.95");
  Type(Control(window, "low_pass"), "1000");
  EXPECT_EQ(TextOf(Control(window, "low_pass_on")), "ФНЧ (48 дБ/окт)");
  EXPECT_EQ(table.item(0, CFilterTable::kSummary)->text(), "1000 Hz, ФНЧ(1000.00)");
  EXPECT_NEAR(PreviewDb(Control<glchart::CGlchartCtrl>(window, "response"), 1000), -3.01, 0.02);
  EXPECT_NEAR(PreviewDb(Control<glchart::CGlchartCtrl>(window, "response"), 2000), -49.3, 0.2);
  EXPECT_NEAR(GainDb("Фильтр 1"), -3.01, 0.02);
  EXPECT_TRUE(WaitFor([&] {
    return std::abs(table.item(0, CFilterTable::kLevel)->data(activex::LevelDelegate::kLevelRole).toDouble() - 0.07) <
           0.01;
  }));
  Choose(window, "channel", k2000Hz);
  EXPECT_NEAR(GainDb("Фильтр 1"), -49.3, 0.2);

  Choose(window, "channel", client_.WaitForChannel("Фильтр 1"));
  EXPECT_EQ(window.settings().filters[0].channel, k2000Hz) << "its own output is refused";
}

TEST_F(Filtration, IntegratesASensorAndTakesAWeightedEnvelopeForAUnitHost) {
  HostedProgram program("Filtration");
  const int weighting = static_cast<int>(dsp::WeightingKind::kA);  // It leaves 1 kHz as it is.
  for (const auto& [code, value] :
       {std::pair(0, 2), {10, kSensor}, {11, 3}, {12, 1}, {13, 10}, {26, 1}, {27, 100}, {1020, 1}, {1021, weighting}}) {
    program.SetParam(code, value);
  }
  program.SetText(29, "Envelope");
  const int envelope = client_.WaitForChannel("Envelope");
  program.SetParam(28);
  const int id = client_.ChannelId(envelope).value();
  EXPECT_EQ(program.NextResult(id), std::vector{static_cast<float>(id)});

  EXPECT_EQ(client_.Conversion(client_.WaitForChannel("Фильтр 1")), "мм/с");
  EXPECT_NEAR(dsp::MinMax(Settled("Фильтр 1", 2, 200)).Peak(), 9.806, 0.01);
  EXPECT_TRUE(client_.WaitForLevel("Envelope", 5000, 707.1, 1));
}

TEST_F(Filtration, BandWeightingAndThirdOctaveAgreeWithScipy) {
  const double expected_db = PythonNumbers(R"(
import numpy as np, scipy.signal as s
fs, f = 25000, 2000
gain = lambda sos: abs(s.sosfreqz(sos, [f], fs=fs)[1][0])
passes = np.vstack([s.butter(8, 1100, 'high', fs=fs, output='sos'), s.butter(10, 2100, fs=fs, output='sos')])
third = np.prod([gain(s.ellip(8, 0.1, 80, f * 2 ** (k / 6), kind, fs=fs, output='sos'))
                 for k, kind in ((1, 'low'), (-1, 'high'))])
poles = -2 * np.pi * np.array([20.6, 20.6, 107.7, 737.9, 12194, 12194])
a = s.freqs_zpk([0] * 4, poles, poles[-1] ** 2 * 10 ** (2 / 20), [2 * np.pi * f])[1][0]
print(20 * np.log10(gain(passes) * third * abs(a))))")[0];

  RunningDialog<MainDialog> window;
  Choose(window, "channel", k2000Hz);
  for (const char* stage : {"low_pass_on", "high_pass_on", "weighting_on", "octave_on"}) Click(Control(window, stage));
  Type(Control(window, "low_pass"), "2100");
  Type(Control(window, "high_pass"), "1100");
  Choose(window, "weighting_kind", Control<QComboBox>(window, "weighting_kind").findText("A"));
  Choose(window, "octave_fraction", 1);
  Choose(window, "octave_centre", Control<QComboBox>(window, "octave_centre").findText("2000"));
  EXPECT_NEAR(GainDb("Фильтр 1", 0.6), expected_db, 0.05);
}

TEST_F(Filtration, AFilterReadsALaterOnesOutputAlsoAfterARestartButNoLoopIsClosed) {
  Panel panel;
  for (const bool is_first_run : {true, false}) {
    Process program("Filtration");
    ASSERT_TRUE(panel.Attach(program.Id()));
    if (is_first_run) {
      ASSERT_TRUE(panel.Edit<Settings>([](Settings& s) {
        s.filter_count = 3;
        s.filters[0].stages.low_pass_on = 1;
        s.filters[2].stages = {.mode = Mode::kDifferentiation, .low_pass_on = 1};
      }));
      ASSERT_TRUE(
          panel.Edit<Settings>([&](Settings& s) { SetSource(s.filters[0], client_.WaitForChannel("Фильтр 3")); }));
      ASSERT_TRUE(
          panel.Edit<Settings>([&](Settings& s) { SetSource(s.filters[2], client_.WaitForChannel("Фильтр 1")); }));
    }
    // A central difference multiplies by rate · sin(2π f / rate).
    EXPECT_NEAR(GainDb("Фильтр 1"), -6.02 + 20 * std::log10(25'000 * std::sin(0.08 * std::numbers::pi)), 0.02);
    EXPECT_EQ(client_.Conversion(client_.WaitForChannel("Фильтр 1")), client_.Conversion(k1000Hz) + "/с");
    program.Signal(SIGTERM);
    ASSERT_EQ(program.WaitForExit(), 0);
    client_.WaitForNoChannel("Фильтр 1");
  }
}

TEST_F(Filtration, DesignsAnewForItsSourcesNewRate) {
  RunningDialog<MainDialog> window;
  window.Edit([](Settings& s) { s.filters[0].stages.low_pass_on = 1; });
  const float rate_hz = client_.SetFrequency(0, client_.GetNextFreq(0, 0));
  ASSERT_GT(rate_hz, 25'000);
  ASSERT_TRUE(WaitFor([&] { return client_.Frequency(client_.WaitForChannel("Фильтр 1")) == rate_hz; }));
  // The new rate is listed before the module has started again.
  EXPECT_TRUE(WaitFor([&] { return std::abs(GainDb("Фильтр 1") + 3.01) < 0.02; }));
}

TEST_F(Filtration, AHundredFiltersGoOnUndisturbedByAnotherProgramAndByAnEdit) {
  // At this rate the rings hold 250 s, and so outlast a busy machine's hold-ups.
  constexpr float kRateHz = 1000;
  const LivePublisher source("Source", kRateHz, [](std::int64_t) { return 1000.0f; });
  RunningDialog<MainDialog> window;
  window.Edit([&](Settings& s) {
    s.filter_count = 250;
    for (FilterRecord& record : s.filters) {
      SetSource(record, client_.WaitForChannel("Source"));
      record.stages = {.low_pass_on = 1, .low_pass_hz = 200};
    }
  });
  ASSERT_TRUE(client_.WaitForLevel("Фильтр 100", 2000, 1000, 0.01));
  std::int64_t judged = dataport::SampleAtTime(client_.CurrentTime(0), kRateHz);
  const auto expect_steady = [&](const char* stage) {
    const double end_s = client_.WaitSeconds(0, 0.4);
    const std::int64_t end = dataport::SampleAtTime(end_s, kRateHz);
    for (int number = 1; number <= kMostFilters; ++number) {
      const QString name = QString("Фильтр %1").arg(number);
      std::vector<float> block(end - judged);
      ASSERT_TRUE(WaitFor([&] {
        const int channel = client_.WaitForChannel(name);
        return client_.CurrentTime(channel) >= end_s && client_.GetData(channel, 0, end_s, block) >= 0 &&
               client_.FindChannelByName(name) == channel;  // The list may shift under a read.
      })) << stage
          << ' ' << number;
      ASSERT_TRUE(dsp::AllFinite(block)) << stage << ' ' << number;
      ASSERT_NEAR(dsp::MinMax(block).min, 1000, 0.01) << stage << ' ' << number;
    }
    judged = end;
  };
  const auto expect_steady_until_listed = [&](const char* stage, bool listed) {
    for (bool is_over = false; !is_over && !HasFailure();) {
      is_over = client_.FindChannelByName("А+ 1000 Hz").has_value() == listed;
      expect_steady(stage);
    }
  };
  Process other("chanmath");
  expect_steady_until_listed("start", true);
  other.Signal(SIGTERM);
  expect_steady_until_listed("close", false);
  window.Edit([](Settings& s) { s.filters[7].stages.low_pass_on = 0; });
  expect_steady("edit");
}

TEST_F(Filtration, KeepsItsSourceWhenTheListShiftsAndLosesOneBlockToAnInfinity) {
  auto earlier = std::make_unique<Publisher>("Earlier", 1000);
  Publisher source("Source", 1000);
  RunningDialog<MainDialog> window;
  Choose(window, "channel", client_.WaitForChannel("Source"));
  window.Edit([](Settings& s) { s.filters[0].stages = {.low_pass_on = 1, .low_pass_hz = 200}; });
  const int index_before = client_.WaitForChannel("Source");
  earlier.reset();
  ASSERT_TRUE(WaitFor([&] { return window.settings().filters[0].channel == index_before - 1; }));

  std::vector<float> signal(1000, 5);
  signal[450] = INFINITY;
  const double end_s = source.Append(signal);
  const int filter = client_.WaitForChannel("Фильтр 1");
  // It may still hold some of its first source, which had another rate.
  ASSERT_TRUE(WaitFor([&] { return client_.CurrentTime(filter) == end_s; }));
  const std::vector<float> filtered = client_.ReadAt(filter, end_s, 1000);
  const auto is_missing = [](float x) { return std::isnan(x); };
  EXPECT_TRUE(std::ranges::all_of(std::span(filtered).subspan(400, 100), is_missing));
  EXPECT_LT(std::ranges::count_if(filtered, is_missing), 250) << "until the filter has settled anew";
  EXPECT_TRUE(std::ranges::all_of(filtered, [&](float x) { return is_missing(x) || std::abs(x - 5) < 1e-3; }));
}

TEST_F(Filtration, NoOtherProgramsSignalTakesTheNameOfOneWhoseSourceIsAway) {
  auto first = std::make_unique<Publisher>("Oven 1", 1000);
  Publisher second("Oven 2", 1000);
  RunningDialog<MainDialog> window;
  window.Edit([&](Settings& s) {
    s.filter_count = 3;
    SetSource(s.filters[0], client_.WaitForChannel("Oven 1"));
    SetSource(s.filters[2], client_.WaitForChannel("Oven 2"));
  });
  window.Edit([&](Settings& s) { SetSource(s.filters[1], client_.WaitForChannel("Фильтр 1")); });
  const auto reached = [&](const QString& name) { return client_.CurrentTime(client_.WaitForChannel(name)); };
  const auto has_run_on = [&](const QString& name) {
    const int channel = client_.WaitForChannel(name);
    const double end_s = client_.WaitSeconds(channel, 1.5);
    return std::ranges::all_of(client_.ReadAt(channel, end_s, 1000), [](float x) { return std::isnan(x); });
  };
  first->Append(std::vector<float>(1000, 1));
  ASSERT_TRUE(WaitFor([&] { return reached("Фильтр 2") == 1; }));

  first.reset();
  auto& table = Control<CFilterTable>(window, "filters");
  const auto summary = [&](int row) { return table.item(row, CFilterTable::kSummary)->text(); };
  EXPECT_TRUE(WaitFor([&] { return summary(0) == "нет источника" && summary(1) == "нет источника"; }));
  EXPECT_EQ(Control<QComboBox>(window, "channel").currentIndex(), -1);
  second.Append(std::vector<float>(5000, 2));
  ASSERT_TRUE(WaitFor([&] { return reached("Фильтр 3") == 5; }));
  for (const char* name : {"Фильтр 1", "Фильтр 2"}) EXPECT_TRUE(has_run_on(name)) << name;

  first = std::make_unique<Publisher>("Oven 1", 1000);
  ASSERT_TRUE(WaitFor([&] { return summary(0) == "Oven 1"; }));
  first->Append(std::vector<float>(8000, 1));
  EXPECT_TRUE(client_.WaitForLevel("Фильтр 2", 500, 1, 1e-6));
}

TEST_F(Filtration, ATwinThatTakesThePlaceOfASourceIsNotFiltered) {
  std::optional<LivePublisher> chosen(std::in_place, "Chosen", 1000, [](std::int64_t) { return 7.0f; });
  LivePublisher twin("Twin", 1000, [](std::int64_t) { return 3.0f; });
  for (LivePublisher* each : {&*chosen, &twin}) each->SetID(0, 77);
  RunningDialog<MainDialog> window;
  Type(Control(window, "count"), "2");
  Choose(window, "channel", client_.WaitForChannel("Chosen"));
  ASSERT_TRUE(client_.WaitForLevel("Фильтр 1", 500, 7, 1e-6));
  auto& table = Control<CFilterTable>(window, "filters");
  table.setCurrentCell(1, 0);
  Choose(window, "channel", client_.WaitForChannel("Фильтр 1"));
  chosen.reset();
  const auto summary = [&](int row) { return table.item(row, CFilterTable::kSummary)->text(); };
  EXPECT_TRUE(WaitFor([&] { return summary(0) != "Chosen"; }));
  EXPECT_EQ(summary(0), "нет источника");
  emit table.horizontalHeader()->sectionClicked(CFilterTable::kName);
  ASSERT_EQ(table.item(1, CFilterTable::kName)->text(), "Фильтр 1");
  EXPECT_EQ(summary(1), "нет источника");
  table.setCurrentCell(1, 0);
  QTest::keyClick(&table, Qt::Key_Delete);
  ASSERT_EQ(table.item(0, CFilterTable::kName)->text(), "Фильтр 2");
  EXPECT_EQ(summary(0), "нет источника") << "its source has been deleted";
}

TEST_F(Filtration, ASourceThatWasChosenInARecordLastsAsLongAsThat) {
  RunningDialog<MainDialog> window;
  Choose(window, "channel", kThreeVolts);
  LaggingRecord record(window.port());
  ASSERT_TRUE(WaitFor([&] { return window.channels().IsRecord(); }));
  Choose(window, "channel", 1);
  const auto& table = Control<CFilterTable>(window, "filters");
  EXPECT_EQ(table.item(0, CFilterTable::kSummary)->text(), "Tone2");
  window.port().PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(WaitFor([&] { return !window.channels().IsRecord(); }));
  EXPECT_TRUE(WaitFor([&] { return window.settings().filters[0].channel != 1; }));
  EXPECT_EQ(window.settings().filters[0].channel, kThreeVolts);
}

TEST_F(Filtration, KeysSearchAndSortingMoveNamesAndSignalsWithTheRows) {
  RunningDialog<MainDialog> window;
  auto& table = Control<CFilterTable>(window, "filters");
  Type(Control(window, "count"), "4");
  for (const auto& [name, input] : {std::pair("b1", kOneVolt), {"C2", kTwoVolts}, {"a3", kThreeVolts}}) {
    Type(Control(window, "name"), name);
    Choose(window, "channel", input);
    QTest::keyClick(&table, Qt::Key_Down);
  }
  Type(Control(window, "name"), "d2");
  Choose(window, "channel", client_.WaitForChannel("C2"));
  const auto expect_rows = [&](const QStringList& names) {
    ASSERT_EQ(table.rowCount(), names.size());
    for (int row = 0; row < names.size(); ++row) {
      EXPECT_EQ(table.item(row, CFilterTable::kName)->text(), names[row]);
      EXPECT_EQ(client_.Commentary(window.channels().FindOwn(row).value()), names[row]);
      EXPECT_NEAR(Settled(names[row], 0.2, 1)[0], 1000 * names[row].right(1).toInt(), 0.1) << row;
    }
  };
  for (const int row : {1, 3, 1}) {
    Type(Control(window, "search"), "2");
    EXPECT_EQ(table.currentRow(), row);
  }

  const dataport::ChannelRef read_elsewhere = client_.Ref(client_.WaitForChannel("C2")).value();
  const auto name_elsewhere = [&] { return client_.Commentary(client_.Locate(read_elsewhere).value_or(-1)); };
  emit table.horizontalHeader()->sectionClicked(CFilterTable::kName);
  expect_rows({"d2", "C2", "b1", "a3"});
  emit table.horizontalHeader()->sectionClicked(CFilterTable::kName);
  expect_rows({"a3", "b1", "C2", "d2"});
  EXPECT_EQ(name_elsewhere(), "C2");
  QTest::keyClick(&table, Qt::Key_Delete);
  expect_rows({"a3", "C2", "d2"});
  EXPECT_EQ(name_elsewhere(), "C2");
  QTest::keyClick(&table, Qt::Key_Delete);
  expect_rows({"a3", "d2"});
  EXPECT_EQ(name_elsewhere(), "");
  QTest::keyClick(&table, Qt::Key_V, Qt::ControlModifier);
  expect_rows({"a3", "d2"});
  QTest::keyClick(&table, Qt::Key_C, Qt::ControlModifier);
  QTest::keyClick(&table, Qt::Key_Up);
  QTest::keyClick(&table, Qt::Key_V, Qt::ControlModifier);
  expect_rows({"d2", "d2"});
  for (int i = 0; i < 2; ++i) QTest::keyClick(&table, Qt::Key_Delete);
  expect_rows({"d2"});
}

TEST_F(Filtration, SortingAndDeletingDisturbsNoFilterThatStays) {
  RunningDialog<MainDialog> window;
  auto& table = Control<CFilterTable>(window, "filters");
  const struct {
    const char* name;
    int channel;
    float level;
  } filters[] = {
      {"a", kOneVolt, 1000}, {"of a", kOneVolt, 1000}, {"e", kThreeVolts, 3000}, {"deleted", kTwoVolts, 2000}};
  window.Edit([&](Settings& s) {
    s.filter_count = std::ssize(filters);
    for (int i = 0; const auto& [name, channel, level] : filters) {
      platform::WriteField(s.filters[i].name, QString(name));
      SetSource(s.filters[i], channel);
      s.filters[i++].stages = {.low_pass_on = 1, .low_pass_hz = 5};
    }
  });
  window.Edit([&](Settings& s) { SetSource(s.filters[1], client_.WaitForChannel("a")); });
  for (const auto& [name, channel, level] : filters) ASSERT_TRUE(client_.WaitForLevel(name, 100, level, 1));

  const double begin_s = client_.CurrentTime(kOneVolt);
  emit table.horizontalHeader()->sectionClicked(CFilterTable::kName);
  ASSERT_EQ(table.item(2, CFilterTable::kName)->text(), "deleted");
  table.setCurrentCell(2, 0);
  QTest::keyClick(&table, Qt::Key_Delete);
  ASSERT_EQ(table.rowCount(), 3);
  const double end_s = client_.WaitSeconds(kOneVolt, 0.5);
  for (const auto& [name, channel, level] : std::span(filters).first(3)) {
    const std::vector<float> block =
        client_.ReadAt(client_.WaitForChannel(name), end_s, static_cast<int>((end_s - begin_s) * 25'000));
    EXPECT_TRUE(std::ranges::all_of(block, [&](float x) { return std::abs(x - level) < 1; })) << name;
  }
}

TEST_F(Filtration, PassesASlowSourceAndTellsOnceOfAStageThatCannotRun) {
  Publisher slow("Slow", 0.5), narrow("Narrow", 2500);
  RunningDialog<MainDialog> window;
  window.Edit([&](Settings& s) {
    s.filter_count = 2;
    SetSource(s.filters[0], client_.WaitForChannel("Slow"));
    s.filters[0].stages.mode = Mode::kDifferentiation;
    SetSource(s.filters[1], client_.WaitForChannel("Narrow"));
    s.filters[1].stages = {.weighting_on = 1, .weighting_kind = dsp::WeightingKind::kD};
  });
  slow.Append(std::vector<float>(50, 3));
  EXPECT_EQ(client_.ReadAt(client_.WaitForChannel("Фильтр 1"), 90, 20), std::vector<float>(20, 3));
  Type(Control(window, "name"), "Renamed");

  auto& table = Control<CFilterTable>(window, "filters");
  EXPECT_EQ(table.item(0, CFilterTable::kName)->background().color(), QColor(255, 128, 128));
  EXPECT_EQ(table.item(1, CFilterTable::kSummary)->text(), "Narrow");
  EXPECT_TRUE(window.settings().filters[1].stages.weighting_on);
  EXPECT_EQ(CountInJournal("не действует"), 1);
}

TEST_F(Filtration, TakesAsManyChannelsAsTheServerHasRoomFor) {
  dataport::CDataportCtrl hog;
  ASSERT_EQ(hog.ConnectVrtCh(server::kMaxChannels - client_.QuanChan() - 5), 0);
  HostedProgram program("Filtration");
  program.SetParam(0, 100);
  ASSERT_TRUE(WaitFor([] { return CountInJournal(" из 100") == 1; }));
  Panel panel;
  ASSERT_TRUE(panel.Attach(program.ProcessId()));
  // Which publisher the list puts first is the server's choice.
  const int count = panel.Get<Settings>().filter_count;
  const int inputs = kThreeVolts + 1;
  EXPECT_TRUE(count == 5 || count == 5 + inputs) << count;
  hog.DisconnectVrtCh();
  EXPECT_TRUE(WaitFor([&] { return client_.QuanChan() == inputs + count; })) << client_.QuanChan();
}

TEST_F(Filtration, GoesOnWhenItsSourcesTimeIsSetBack) {
  Publisher thermometer("Thermometer", 100);
  RunningDialog<MainDialog> window;
  window.Edit([&](Settings& s) { SetSource(s.filters[0], client_.WaitForChannel("Thermometer")); });
  const int filtered = client_.WaitForChannel("Фильтр 1");
  for (const double first_s : {2000, 1}) {
    double end_s = first_s;
    const auto is_filtered = [&] {
      thermometer.PutData(0, end_s += 0.1, std::vector(10, 1000.f));
      const double now_s = client_.CurrentTime(filtered);
      return now_s > first_s + 1 && now_s < first_s + 1000;
    };
    EXPECT_TRUE(WaitFor(is_filtered)) << first_s;
  }
}

TEST_F(Filtration, BeginsAnewAtANewTimeZeroHoweverSoonThatComes) {
  const RunningDialog<MainDialog> window;
  client_.WaitUntil(client_.WaitForChannel("Фильтр 1"), 1);
  client_.StartAnew();
  client_.WaitUntil(0, 1.5);
  EXPECT_GT(client_.CurrentTime(client_.WaitForChannel("Фильтр 1")), 0.5) << "it waits until the old time comes again";
}

TEST_F(Filtration, FiltersARecordFromItsStartAndAgainAfterASeek) {
  RunningDialog<MainDialog> window;
  window.Edit([](Settings& s) { s.filters[0].stages.low_pass_on = 1; });
  server::ServerInfoS& server = window.port().PointAllInfo();
  server.reader_paced = 1;
  // A record waits for every reader, but not for a publisher, and leaves out what nobody has asked for.
  QTimer reading;
  reading.callOnTimeout([&] { client_.NumFileUsed(0); });
  reading.start(10);
  LaggingRecord record(window.port());
  ASSERT_TRUE(WaitFor([&] { return window.channels()[0].name == "Tone1"; }));
  ASSERT_TRUE(record.PlayToEnd());
  EXPECT_NEAR(Rms(client_.ReadAt(client_.WaitForChannel("Фильтр 1"), 3.9, 90'000)), 0.5, 1e-3);

  record.Seek(2);
  ASSERT_TRUE(WaitFor([&] { return client_.CurrentTime(0) < 3; }));
  window.Edit([](Settings& s) { s.filters[0].stages.low_pass_on = 0; });
  server.ReaderCommand = server::PlaybackCommand::kStart;
  EXPECT_TRUE(WaitFor([&] {
    // The start may set the channel's time back under a read.
    const auto block = client_.TryReadAt(client_.WaitForChannel("Фильтр 1"), 3.5, 25'000);
    return block && std::abs(Rms(*block) - std::sqrt(0.5)) < 1e-3;
  }));
}

}  // namespace
}  // namespace qelora::filtration
