#include "graphs/stripchart/recording.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>
#include <cmath>
#include <random>

#include "graphs/stripchart/known_channels.h"
#include "graphs/stripchart/row_meter.h"
#include "graphs/stripchart/table_text.h"
#include "platform/files.h"
#include "platform/ole_date.h"
#include "platform/text.h"
#include "support/fake_clock.h"
#include "support/full_disk.h"
#include "support/home.h"

namespace qelora::stripchart {
namespace {

class RecordingTest : public testing::Test {
 protected:
  RecordingTest() {
    settings.interval = 2;
    settings.window = 10;
    settings.write_file = 1;
    Restart();
  }

  void Restart() {
    recording.emplace(folder, clock);
    QObject::connect(&*recording, &Recording::WriteFailed, [this](const QString& path) { failures << path; });
    QObject::connect(&*recording, &Recording::LogRenamed, [this](const LogName& name) {
      platform::WriteField(settings.file_base, name.base);
      platform::WriteField(settings.date_suffix, name.week);
    });
    Configure();
  }

  void Configure() {
    Validate(settings, channels);
    recording->Configure(settings, channels);
  }

  /// A point for each value, which all rows get, an interval after the one before. 9 March 2024 is a Saturday.
  void Record(std::initializer_list<float> values, QDateTime time = {QDate(2024, 3, 9), QTime(23, 59, 58)}) {
    for (const float value : values) {
      recording->Append({platform::ToOleDate(time), std::vector(settings.rows.count, value)});
      time = time.addMSecs(std::llround(1000 * settings.IntervalSeconds()));
    }
    recording->Finish();
  }

  QStringList Lines(const QString& name) const {
    return platform::ReadTextLines(folder + name).value_or(QStringList());
  }
  QStringList Files() const { return QDir(folder).entryList(QDir::Files); }
  QString Curve(int row = 0) const {
    QStringList values;
    for (int i = 0; i < recording->history().Length(); ++i)
      values << QString::number(recording->history().Value(row, i));
    return values.join(' ');
  }

  const QString folder = QFileInfo(test::ScratchPath("logs/x")).path() + '/';
  const frame::ChannelList channels{{{.id = 1, .name = "Вал", .unit = "мВ", .rate_hz = 25'000}}};
  test::FakeClock clock;
  Settings settings;
  std::optional<Recording> recording;
  QStringList failures;
};

TEST(PointDates, OnlyGoForwardButForAClockThatIsSetBack) {
  test::FakeClock clock;
  PointDates dates(clock);
  const double begin = LocalDate(clock);
  const auto next_s = [&](double age_s) { return std::round(86'400'000 * (dates.Next(age_s) - begin)) / 1000; };
  EXPECT_EQ(next_s(0.5), -0.5);
  clock.Advance(std::chrono::seconds(2));
  EXPECT_EQ(next_s(4), -0.5) << "Fast playback passes more seconds than the clock.";
  EXPECT_EQ(next_s(1), 1);
  clock.SetWall(clock.WallNow() - std::chrono::hours(1));
  EXPECT_EQ(next_s(0.25), -3598.25);
}

TEST_F(RecordingTest, TheLogHasSevenHeaderLinesAndASnapshotEqualsItsNewestLines) {
  settings.rows.count = 3;
  settings.rows.kinds = {Kind::kRmsDb, Kind::kRpm, Kind::kPhase};
  Configure();
  Record({1, 2, 3, 4, -kGap, -1234.5});
  const QStringList log = Lines("plot.dtu");
  EXPECT_TRUE(test::ReadFile(folder + "plot.dtu").startsWith("\xEF\xBB\xBF"));
  EXPECT_EQ(
      log.mid(0, 7).join('\n').toStdString(),
      "Самописец сигналов\nЧастота дискретизации 25000.000000 Гц\nИнтервал между отсчетами 2.000000 с\n"
      "Дата:   09-03-2024\nВремя:  23:59:58\n"
      "Дата==Время\tВалСКЗ (лог., дБ)\tВалОбороты (об/мин)\tВалФаза   50.00Гц\t\nДата==Время\tмВ\tоб/мин\tГрад\t");
  EXPECT_EQ(log.mid(11), QStringList({"2024/03/10  00:00:06\tnan\tnan\tnan",
                                      "2024/03/10  00:00:08\t-1234.500000\t-1234.500000\t-1234.500000"}));

  recording->SaveSnapshot(folder + "dated", true);
  recording->SaveSnapshot(folder + "relative", false);
  recording->SaveSnapshot(folder + "missing/file", false);
  recording->Finish();
  EXPECT_EQ(Lines("dated").mid(5), log.mid(5, 2) + log.mid(8));
  EXPECT_EQ(Lines("relative").value(9), "4.000000\t4.000000\t4.000000\t4.000000");
  EXPECT_EQ(failures, QStringList(folder + "missing/file"));

  const QByteArray good = test::ReadFile(folder + "dated");
  const auto full_disk = test::LimitFileSize(good.size() - 1);
  recording->SaveSnapshot(folder + "dated", true);
  recording->Finish();
  EXPECT_EQ(failures.last(), folder + "dated");
  EXPECT_EQ(test::ReadFile(folder + "dated"), good);
}

TEST_F(RecordingTest, AContinuedLogComesBackInFrontOfTheNewPoints) {
  settings.rows.count = kRestoredRows + 1;
  settings.window = 12;
  Configure();
  Record({1, 2, kGap, 4});
  QByteArray bytes = test::ReadFile(folder + "plot.dtu");
  const QByteArray last_line = bytes.mid(bytes.lastIndexOf("2024/"));
  bytes.insert(bytes.size() - last_line.size(), "damaged\r\n");
  test::WriteFile(folder + "plot.dtu", bytes.chopped(2));

  // Two points are missing.
  Restart();
  Record({5}, {QDate(2024, 3, 10), QTime(0, 0, 10)});
  EXPECT_EQ(Curve(kRestoredRows - 1), "2 nan 4 nan nan 5");
  EXPECT_EQ(Curve(kRestoredRows), "nan nan nan nan nan 5");
  EXPECT_EQ(DateCell(recording->history().Date(2)), "2024/03/10  00:00:04");
  EXPECT_NEAR(recording->Elapsed(), 12 + settings.interval, 1e-5);
  EXPECT_EQ(Lines("plot.dtu").size(), 7 + 6);
  EXPECT_EQ(Lines("plot.dtu").value(11), last_line.trimmed());
}

TEST_F(RecordingTest, ALogThatReachesIntoTheFirstNewSecondComesBackWhole) {
  settings.interval = 0.1;
  settings.window = 0.5;
  Configure();
  const QDate day(2024, 3, 9);
  Record({1, 2, 3}, {day, QTime(12, 0, 5, 900)});
  Restart();
  Record({4}, {day, QTime(12, 0, 5, 950)});
  EXPECT_EQ(Curve(), "nan 1 2 3 4");
}

TEST_F(RecordingTest, OtherColumnsForeignBytesAndAnotherProgramMoveTheLogToTheNextName) {
  Record({1});
  const QByteArray first_log = test::ReadFile(folder + "plot.dtu");
  QByteArray noise(100'000, 0);
  std::ranges::generate(noise, std::mt19937(7));
  test::WriteFile(folder + "plot1.dtu", noise);

  settings.rows.count = 2;
  Configure();
  Record({2, 3});
  EXPECT_EQ(Lines("plot12.dtu").size(), 9);
  EXPECT_EQ(Curve(), "nan nan 1 2 3");
  EXPECT_EQ(test::ReadFile(folder + "plot.dtu"), first_log);

  // The first columns are back in their own log, which a second program does not touch.
  settings.rows.count = 1;
  platform::WriteField(settings.file_base, u"../logs\\plot");
  Configure();
  Record({4});
  EXPECT_EQ(Lines("plot.dtu").size(), 9);
  Recording other(folder, clock);
  other.Configure(settings, channels);
  other.Append({45'000, {5}});
  other.Finish();
  EXPECT_EQ(Lines("plot.dtu").size(), 9);
  EXPECT_EQ(Lines("plot1213.dtu").size(), 8);
  EXPECT_EQ(Files(), QStringList({"plot.dtu", "plot1.dtu", "plot12.dtu", "plot1213.dtu"}));
  EXPECT_EQ(test::ReadFile(folder + "plot1.dtu"), noise);
}

TEST_F(RecordingTest, ARowThatMeasuresSomethingElseGetsALogWithItsOwnCaption) {
  Record({1});
  settings.rows.kinds[0] = Kind::kPeak;
  Configure();
  Record({2});
  EXPECT_EQ(Lines("plot.dtu").size(), 8);
  EXPECT_EQ(Lines("plot1.dtu").value(7), "2024/03/09  23:59:58\t2.000000");
  EXPECT_EQ(Curve(), "nan nan nan nan 2");

  recording->Configure(settings, frame::ChannelList({{.id = 1, .name = "Вал", .unit = "g", .rate_hz = 25'000}}));
  Record({3});
  EXPECT_EQ(Lines("plot12.dtu").value(7), "2024/03/09  23:59:58\t3.000000");
  EXPECT_EQ(Curve(), "nan nan nan nan 3") << "millivolts are no g";
}

TEST_F(RecordingTest, LiveCurvesAreThereAgainBehindAGapWhenRecordsHaveBeenPlayed) {
  for (const int has_log : {0, 1}) {
    settings.write_file = has_log;
    Restart();
    Record({1, 2});
    for (const auto& [name, value] : {std::pair("Вал", 8.0f), {"Опора", 9.0f}}) {
      recording->Configure(settings, frame::ChannelList({{.id = 1, .name = name, .unit = "мВ", .from_record = true}}));
      Record({value});
      EXPECT_EQ(Curve(), "nan nan nan nan " + QString::number(value)) << "Each record's channel has its own.";
    }
    Configure();
    Record({3}, {QDate(2024, 3, 10), QTime(0, 0, 2)});
    EXPECT_EQ(Curve(), "nan 1 2 nan 3");
    EXPECT_EQ(recording->Elapsed(), 6);
  }
}

TEST_F(RecordingTest, WhatAFilterMakesOfARecordStaysOutOfTheLogOfItsLiveSignal) {
  const auto configure = [&](bool is_record) {
    recording->Configure(settings, frame::ChannelList({{.id = 1, .name = "Вал", .from_record = is_record},
                                                       {.id = 2, .name = "Фильтр", .is_result = true}}));
  };
  settings.rows.channels[0] = 1;
  configure(false);
  Record({1});
  configure(true);
  Record({8});
  recording->SaveSnapshot(folder + "snapshot", true);
  configure(false);
  Record({2});
  EXPECT_EQ(Lines("plot.dtu").mid(7),
            QStringList({"2024/03/09  23:59:58\t1.000000", "2024/03/09  23:59:58\t2.000000"}));
  for (const char* file : {"plot1.dtu", "snapshot"}) {
    EXPECT_EQ(Lines(file).value(5).section('\t', 1, 1), "Фильтр (запись) СКЗ (лин.)") << file;
    EXPECT_EQ(Lines(file).mid(7), QStringList("2024/03/09  23:59:58\t8.000000")) << file;
  }
}

TEST_F(RecordingTest, ACurveBelongsToItsChannelWhenPublishedOnesMoveAndWhenTheirProgramIsStartedAgain) {
  struct Published {
    int id, number;
  };
  const auto configure = [&](Published first, Published second) {
    const auto channel = [](Published of) { return frame::ChannelInfo{.id = of.id, .number = of.number}; };
    recording->Configure(settings, frame::ChannelList({channel(first), channel(second)}));
  };
  settings.rows.count = 2;
  configure({10, 1}, {11, 2});
  recording->Append({platform::ToOleDate(QDateTime(QDate(2024, 3, 9), QTime())), {1, 2}});
  const std::pair<Published, Published> moves[] = {
      {{11, 1}, {10, 2}},
      {{11, 3}, {10, 4}},
      {{10, 3}, {10, 4}}};  // Sorted, started again, and the second one deleted.
  for (const auto& [first, second] : moves) {
    configure(first, second);
    EXPECT_EQ(Curve(0), "nan nan nan nan 1") << first.number;
    EXPECT_EQ(Curve(1), "nan nan nan nan 2") << second.number;
  }
}

TEST_F(RecordingTest, AChannelThatHasGotADeletedOnesIdentityDoesNotGetItsCurve) {
  const auto configure = [&](int number) {
    recording->Configure(settings, frame::ChannelList({{.id = 1, .number = number, .newest = 2}}));
  };
  configure(1);
  Record({5});
  configure(2);
  EXPECT_EQ(Curve(), "nan nan nan nan nan");
}

TEST_F(RecordingTest, SwitchingTheLogOnPutsItsOldLinesBeforeThePointsThatItDoesNotHave) {
  Record({1});
  settings.write_file = 0;
  Restart();
  Record({2, 3}, {QDate(2024, 3, 10), QTime(0, 0)});
  settings.write_file = 1;
  Configure();
  Record({4}, {QDate(2024, 3, 10), QTime(0, 0, 4)});
  EXPECT_EQ(Curve(), "nan 1 2 3 4");
  EXPECT_EQ(Lines("plot.dtu").size(), 9);
}

TEST(KnownChannels, InputsAreCalledAsTheServerCallsThem) {
  enum Module { kFirst = 1, kSecond, kThird };
  const auto input = [](Module module, const char* name, bool is_away = false) {
    return frame::ChannelInfo{.id = module, .name = name, .number = module, .is_away = is_away};
  };
  KnownChannels known;
  const auto names = [&](const std::vector<Module>& rows, const std::vector<frame::ChannelInfo>& present) {
    Settings settings;
    settings.rows.count = static_cast<int>(rows.size());
    std::ranges::copy(rows, settings.rows.channel_ids.begin());
    Validate(settings, frame::ChannelList(present));
    const frame::ChannelList list = known.Complete(settings, frame::ChannelList(present));
    QStringList names;
    for (int row = 0; row < settings.rows.count; ++row) names << list[settings.rows.channels[row]].name;
    return names;
  };
  const std::vector all{input(kFirst, "Sig_1_1"), input(kSecond, "Sig_2_1"), input(kThird, "Sig_3_1")};
  EXPECT_EQ(names({kFirst, kSecond, kThird}, all), QStringList({"Sig_1_1", "Sig_2_1", "Sig_3_1"}));
  const std::vector without_first{input(kFirst, "Sig_1_1", true), input(kSecond, "Sig_1_1"), input(kThird, "Sig_2_1")};
  EXPECT_EQ(names({kFirst, kSecond, kThird, kFirst}, without_first),
            QStringList({"Sig_1_1 (2)", "Sig_1_1", "Sig_2_1", "Sig_1_1 (2)"}));
  Settings without_rows;
  EXPECT_EQ(known.Complete(without_rows, frame::ChannelList(without_first)).Names(),
            QStringList({"Sig_1_1 (2)", "Sig_1_1", "Sig_2_1"}))
      << "So the dialog names them too.";
  EXPECT_EQ(names({kFirst, kSecond, kThird}, all), QStringList({"Sig_1_1", "Sig_2_1", "Sig_3_1"}));
}

TEST_F(RecordingTest, OnlyALogThatRunsKeepsTheNamesThatInputsHadBeforeAModuleLeft) {
  const auto configure = [&](const char* name) {
    recording->Configure(settings, frame::ChannelList({{.id = 1, .name = name, .rate_hz = 25'000, .number = 5}}));
  };
  settings.file_mode = FileMode::kDaily;
  configure("Sig_2_1");
  Record({1});
  configure("Sig_1_1");
  Record({2});
  recording->SaveSnapshot(folder + "snapshot", true);
  Record({3}, {QDate(2024, 3, 10), QTime(0, 0)});
  EXPECT_EQ(Files(), QStringList({"plot2024-03-09.dtu", "plot2024-03-10.dtu", "snapshot"}));
  EXPECT_EQ(Lines("plot2024-03-09.dtu").size(), 9);
  const auto caption = [&](const QString& file) { return Lines(file).value(5).section('\t', 1, 1); };
  EXPECT_EQ(caption("plot2024-03-09.dtu"), "Sig_2_1СКЗ (лин.)");
  for (const char* file : {"plot2024-03-10.dtu", "snapshot"}) EXPECT_EQ(caption(file), "Sig_1_1СКЗ (лин.)") << file;
}

TEST_F(RecordingTest, ADayWithUnplugsRestartsAndAnotherIntervalIsOneLogOfTrueLines) {
  const frame::ChannelList with_demo({{.id = 77, .name = "Demo 1", .unit = "В", .rate_hz = 100}});
  KnownChannels known;
  const auto configure = [&](bool is_plugged) {
    const frame::ChannelList& present = is_plugged ? channels : with_demo;
    Validate(settings, present);
    Settings completed = settings;
    const frame::ChannelList list = known.Complete(completed, present);
    recording->Configure(completed, list);
  };
  settings.interval = 60;
  settings.window = 86'400;
  configure(true);
  QDateTime now(QDate(2024, 3, 9), QTime(0, 0));
  const QDateTime end = now.addDays(1);
  QStringList expected;
  for (int minute = 0; now < end; ++minute) {
    const bool is_plugged = minute % 100 < 95;
    if (minute % 100 == 0 || minute % 100 == 95) configure(is_plugged);
    if (minute == 397 || minute == 800) {  // The first time the channel is away.
      recording->Finish();
      recording.emplace(folder, clock);
      known = {};
      configure(is_plugged);
      now = now.addSecs(1800);
    }
    if (minute == 600) {
      settings.interval = 30;
      configure(is_plugged);
    }
    const float value = is_plugged ? static_cast<float>(minute) : kGap;
    recording->Append({platform::ToOleDate(now), {value}});
    expected << now.toString(u"yyyy/MM/dd  HH:mm:ss\t") + (is_plugged ? QString::number(minute) + ".000000" : "nan");
    now = now.addMSecs(std::llround(1000 * settings.interval));
  }
  recording->Finish();
  EXPECT_EQ(Files(), QStringList("plot.dtu"));
  EXPECT_EQ(Lines("plot.dtu").mid(7), expected);

  // And the chart shows it where it belongs, whatever the interval was.
  recording.emplace(folder, clock);
  configure(true);
  recording->Append({platform::ToOleDate(end), {-1}});
  recording->Finish();
  const History& history = recording->history();
  int shown = 0;
  for (int position = 0; position < history.Length(); ++position) {
    if (std::isnan(history.Value(0, position))) continue;
    ++shown;
    EXPECT_NEAR((platform::ToOleDate(end) - history.Date(position)) * 2880, history.Length() - 1 - position, 1.3);
  }
  EXPECT_GT(shown, 1000);
  EXPECT_NEAR(recording->Elapsed(), 86'400, 60);
}

TEST_F(RecordingTest, TheDailyNameChangesAtMidnightAndTheWeeklyOneOnSunday) {
  for (const FileMode mode : {FileMode::kDaily, FileMode::kWeekly}) {
    settings.file_mode = mode;
    platform::WriteField(settings.file_base, mode == FileMode::kDaily ? u"d" : u"w");
    Configure();
    Record({1});
    Record({2}, {QDate(2024, 3, 10), QTime(0, 0)});
    Restart();
    Record({3}, {QDate(2024, 3, 11), QTime(0, 0)});
  }
  EXPECT_EQ(Files(),
            QStringList({"d2024-03-09.dtu", "d2024-03-10.dtu", "d2024-03-11.dtu", "w.dtu", "w2024-03-10.dtu"}));
  EXPECT_EQ(Lines("w2024-03-10.dtu").size(), 9);
}

TEST_F(RecordingTest, ALogThatCannotBeWrittenIsReportedOnceAndGetsAllItsLinesLater) {
  for (const int reports : {1, 2}) {
    ASSERT_TRUE(QDir(folder).removeRecursively());
    Record({1, 2});
    EXPECT_EQ(failures.size(), reports);
    ASSERT_TRUE(QDir().mkpath(folder));
    Record({3});
    EXPECT_EQ(Lines("plot.dtu").mid(7).replaceInStrings(QRegularExpression(".*\t"), ""),
              QStringList({"1.000000", "2.000000", "3.000000"}));
  }
}

TEST_F(RecordingTest, LinesThatWaitStayWithTheirLogWhenItsNameIsTakenAway) {
  ASSERT_TRUE(QDir(folder).removeRecursively());
  Record({1});
  ASSERT_TRUE(QDir().mkpath(folder));
  platform::WriteField(settings.file_base, u"");
  Configure();
  Record({2});
  EXPECT_EQ(Lines("plot.dtu").size(), 8);
}

TEST(DataLine, KeepsValuesOfAnyUnit) {
  const std::vector<float> values{5e-7f, -1.25f, 3e9f};
  const QByteArray line = DataLine("2024/03/09  14:07:09", values);
  EXPECT_EQ(ParseDataLine({line.data(), std::size_t(line.size())}, 3).value_or(Point()).values, values);
}

}  // namespace
}  // namespace qelora::stripchart
