#include <gtest/gtest.h>

#include <QDir>
#include <QFileInfo>
#include <QTest>
#include <atomic>
#include <numbers>

#include "activex/levelbar/level_delegate.h"
#include "formats/dtu_reader.h"
#include "frame/result_file.h"
#include "graphs/stripchart/main_dialog.h"
#include "graphs/stripchart/row_reader.h"
#include "platform/files.h"
#include "platform/text.h"
#include "server/pathctl/pathctl.h"
#include "server/shared/server_info.h"
#include "server/shared/shared_state.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/devices/devices.h"
#include "support/fake_clock.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/stepped_clock.h"

QELORA_INSTRUMENT_SCENARIO(stripchart, .settings_file = "strip01.cfg", .block_size = 59440, .copy_data_code = 3,
                           .family = qelora::frame::Family::kOlder, .probe = {4164, 2});

namespace qelora::stripchart {
namespace {

using test::Click;
using test::Control;
using test::WaitFor;
using Program = test::RunningDialog<MainDialog>;

QString LogPath(const QString& name = "plot.dtu") {
  return QDir::cleanPath(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult) + "../" + name);
}

QStringList DataLines(const QString& path = LogPath()) {
  return platform::ReadTextLines(path).value_or(QStringList()).mid(7);
}

bool WaitForLines(int count, const QString& path = LogPath()) {
  return WaitFor([&] { return DataLines(path).size() >= count; });
}

double Cell(const QString& line, int row) {
  return line.section('\t', row + 1, row + 1).toDouble();
}

QDateTime DateOf(const QString& line) {
  return QDateTime::fromString(line.section('\t', 0, 0), u"yyyy/MM/dd  HH:mm:ss");
}

void SetRows(Settings& settings, const std::vector<std::pair<int, Kind>>& rows, double interval_s) {
  settings.rows = {};
  settings.rows.count = static_cast<int>(rows.size());
  for (int row = 0; row < settings.rows.count; ++row)
    std::tie(settings.rows.channels[row], settings.rows.kinds[row]) = rows[row];
  settings.interval = interval_s;
  settings.window = 200 * interval_s;
  settings.write_file = 1;
}

TEST(Stripchart, LogsEveryQuantityRightFromTheFirstLine) {
  const test::Rig rig({.bits = 32, .inputs = {test::Sum({test::Dc(3), test::Sine(50, 2)})}});
  test::Client client;
  test::Publisher publisher("cosine", 5000);
  std::vector<float> cosine(45 * 5000);
  for (int k = 0; k < std::ssize(cosine); ++k)
    cosine[k] = 1000 * std::cos(2 * std::numbers::pi * (k / 100.0 - 30 / 360.0));
  const int published = client.WaitForChannel("cosine");
  client.WaitSeconds(0, 3);

  Program program;
  std::vector<std::pair<int, Kind>> rows;
  for (int kind = 0; kind < kKinds; ++kind) rows.emplace_back(Kind{kind} == Kind::kPhase ? published : 0, Kind{kind});
  program.Edit([&](Settings& s) { SetRows(s, rows, 1); });
  // The published row comes late, and the others wait for it.
  const auto due = static_cast<std::size_t>(5000 * client.WaitSeconds(0, 2.1));
  for (std::size_t at = 0; at < due; at += 5000) publisher.Append(std::span(cosine).first(5000));
  ASSERT_TRUE(WaitForLines(2));

  const double rms = 2000 / std::sqrt(2);
  const auto db = [&](double level) { return 20 * std::log10(level / client.Reference(0)); };
  const std::pair<double, double> expected[kKinds] = {
      {rms, 0.5},       {2000, 0.5},      {2000, 0.5},      {4000, 0.5}, {3000, 0.5}, {db(rms), 0.01}, {db(2000), 0.01},
      {db(2000), 0.01}, {db(4000), 0.01}, {db(3000), 0.01}, {50, 0.01},  {3000, 1},   {30, 0.1}};
  for (const QString& line : DataLines()) {
    for (int row = 0; row < kKinds; ++row)
      EXPECT_NEAR(Cell(line, row), expected[row].first, expected[row].second) << row;
  }
  const formats::DtuTable table = formats::ParseTable(test::ReadFile(LogPath()), formats::TableVariant::kDtu);
  EXPECT_EQ(table.columns.size(), kKinds);
  EXPECT_GE(table.dates.size(), 2);
}

TEST(Stripchart, ASilentFrequencyRowGivesOneLineAnInterval) {
  const test::Rig rig({.inputs = {test::Dc(0)}});
  test::Client client;
  test::Publisher publisher("silence", 1000);
  const int channel = client.WaitForChannel("silence");
  client.WaitSeconds(0, 5);
  client.WaitUntil(channel, publisher.Append(std::vector<float>(5000)));
  Program program;
  program.Edit([&](Settings& s) { SetRows(s, {{channel, Kind::kFrequency}}, 0.25); });
  publisher.Append(std::vector<float>(4000));
  ASSERT_TRUE(WaitForLines(16));
  program.Shutdown();
  EXPECT_EQ(DataLines().filter("\t0.000000").size(), 16);
}

TEST(Stripchart, LinesBearTheTimesAtWhichTheyWereMeasuredAlsoBesideALateRow) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Client client;
  test::Publisher publisher("late", 100);
  const int late = client.WaitForChannel("late");
  Program program;
  program.Edit([&](Settings& s) { SetRows(s, {{0, Kind::kDc}, {late, Kind::kDc}}, 0.5); });
  for (double reached_s = 0; const int pause_s : {0, 5, 5}) {
    const double now_s = client.WaitSeconds(0, pause_s);
    reached_s = publisher.Append(std::vector<float>(static_cast<std::size_t>(100 * (now_s - reached_s))));
  }
  ASSERT_TRUE(WaitForLines(18));
  const QStringList lines = DataLines();
  for (int i = 0; i < 18; ++i) {
    EXPECT_NEAR(static_cast<double>(DateOf(lines[0]).secsTo(DateOf(lines[i]))), 0.5 * i, 1.5) << i;
  }
}

TEST(Stripchart, TheLastLinesAreLoggedThoughARowIsLate) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Client client;
  test::Publisher publisher("late", 100);
  const int late = client.WaitForChannel("late");
  Program program;
  program.Edit([&](Settings& s) { SetRows(s, {{0, Kind::kDc}, {late, Kind::kDc}}, 0.1); });
  client.WaitSeconds(0, 3);
  program.Shutdown();
  const QStringList lines = DataLines();
  EXPECT_GE(lines.size(), 20);
  for (const QString& line : lines) EXPECT_TRUE(std::abs(Cell(line, 0) - 1000) < 1 && line.endsWith("nan"));
}

TEST(Stripchart, LinesThatWaitForALateRowOutlastARecordATimedStartAndAnotherIntervalOrSensitivity) {
  constexpr double kRingOfASecondHz = 200'000;
  const std::tuple<const char*, double, std::function<void(test::Client&, Program&)>> events[] = {
      {"record", kRingOfASecondHz,
       [](test::Client&, Program& program) {
         const test::LaggingRecord record(program.port());
         ASSERT_TRUE(WaitFor([&] { return program.channels().IsRecord(); }));
       }},
      {"timed", kRingOfASecondHz, [](test::Client& client, Program&) { client.StartAnew(); }},
      {"interval", kRingOfASecondHz,
       [](test::Client&, Program& program) { program.Edit([](Settings& s) { s.interval = 0.2; }); }},
      {"sensitivity", 25'000, [](test::Client&, Program&) {
         test::SaveSensors(1, "g", 0.1);
         ASSERT_TRUE(WaitForLines(25, LogPath("sensitivity.dtu")));
       }}};
  for (const auto& [name, rate_hz, event] : events) {
    const test::Rig rig({.rate_hz = rate_hz, .inputs = {test::Dc(1)}});
    test::Client client;
    const test::Publisher publisher("late", 100);
    const int late = client.WaitForChannel("late");
    Program program;
    program.Edit([&](Settings& s) {
      SetRows(s, {{0, Kind::kDc}, {late, Kind::kDc}}, 0.1);
      platform::WriteField(s.file_base, QString(name));
    });
    client.WaitSeconds(0, 4);
    event(client, program);
    program.Shutdown();
    const QStringList lines = DataLines(LogPath(QString(name) + ".dtu"));
    EXPECT_GE(lines.size(), 25) << name;
    EXPECT_EQ(lines.filter("\t1000").size(), lines.size()) << name;
  }
}

TEST(Stripchart, LinesThatAreHandedOverLateKeepTheirTimes) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Client client;
  const test::Publisher publisher("late", 100);
  const int late = client.WaitForChannel("late");
  client.WaitSeconds(0, 1);
  Settings settings;
  SetRows(settings, {{0, Kind::kDc}, {late, Kind::kDc}}, 0.1);
  std::vector<double> ages_s;
  RowReader reader(client, [&](const IntervalPoints& points) { ages_s.push_back(points.age_s); });
  reader.Start(settings, frame::ChannelList::Read(client));
  client.WaitSeconds(0, 2);
  const RowReader::Hold hold(reader);
  QTest::qWait(3000);
  reader.HandOverRest();
  ASSERT_FALSE(ages_s.empty());
  EXPECT_GE(ages_s.back(), 3);
}

TEST(Stripchart, StopStartAndResetActOnWhatIsMeasuredFromThenOnAlsoBesideALateRow) {
  constexpr double kLateS = 3;
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Client client;
  const test::LivePublisher publisher(
      "time", 100, [](std::int64_t n) { return static_cast<float>(n / 100.0 - kLateS); }, "s", -kLateS);
  const int late = client.WaitForChannel("time");
  client.WaitSeconds(0, kLateS + 1);
  Program program;
  program.Edit([&](Settings& s) { SetRows(s, {{0, Kind::kDc}, {late, Kind::kDc}}, 0.1); });
  const auto switch_after = [&](double seconds) {
    client.WaitSeconds(0, seconds);
    Click(Control(program, "stop"));
    return client.WorkingTime();
  };
  const double stopped_s = switch_after(4), started_s = switch_after(2);
  ASSERT_TRUE(WaitFor([&] {
    const QStringList lines = DataLines();
    return !lines.empty() && Cell(lines.back(), 1) > started_s + 1;
  }));
  int before = 0, between = 0, after = 0;
  for (const QString& line : DataLines()) {
    const double time_s = Cell(line, 1);
    before += time_s > stopped_s - kLateS && time_s < stopped_s;
    between += time_s > stopped_s + 0.2 && time_s < started_s - 0.2;
    after += time_s > started_s && time_s < started_s + 1;
  }
  EXPECT_GE(before, 27);
  EXPECT_EQ(between, 0);
  EXPECT_GE(after, 9);

  Click(Control(program, "reset"));
  const double reset_s = client.WorkingTime();
  const History& history = program.recording().history();
  ASSERT_TRUE(WaitFor([&] { return history.Filled() > 0; }));
  EXPECT_GT(history.Value(1, history.Length() - 1), reset_s - 0.2);
  ASSERT_TRUE(WaitFor([&] { return Cell(DataLines().back(), 1) > reset_s + 0.5; }));
  const auto is_before_reset = [&](const QString& line) {
    const double time_s = Cell(line, 1);
    return time_s > reset_s - 2 && time_s < reset_s;
  };
  EXPECT_GE(std::ranges::count_if(DataLines(), is_before_reset), 19) << "the log has them all the same";
}

TEST(Stripchart, NoLineMixesTwoSensitivitiesOfItsChannel) {
  for (const auto& [interval_s, count, base] : {std::tuple(0.1, 5, "fast"), {2.0, 1, "slow"}}) {
    const test::Rig rig({.bits = 32, .inputs = {test::Dc(1)}});
    test::SaveSensors(1, "mV", 0.001);
    Program program;
    program.Edit([&](Settings& s) {
      SetRows(s, {{0, Kind::kDc}}, interval_s);
      platform::WriteField(s.file_base, QString(base));
    });
    const QString old_log = LogPath(QString(base) + ".dtu"), new_log = LogPath(QString(base) + "1.dtu");
    ASSERT_TRUE(WaitForLines(count, old_log));
    test::SaveSensors(1, "g", 0.1);
    ASSERT_TRUE(WaitForLines(count, new_log));
    for (const auto& [path, expected] : {std::pair(old_log, 1000), {new_log, 10}}) {
      for (const QString& line : DataLines(path)) {
        EXPECT_NEAR(Cell(line, 0), expected, 0.01 * expected) << path.toStdString();
      }
    }
    const QDateTime last_old = DateOf(DataLines(old_log).back()), first_new = DateOf(DataLines(new_log).front());
    EXPECT_LE(static_cast<double>(last_old.secsTo(first_new)), 1 + interval_s) << "Nothing is missing in between.";
  }
}

TEST(Stripchart, NoValueStandsUnderAUnitThatSoonFollowedItsOwn) {
  for (const auto& [unit, volts_per_unit, log, expected] :
       {std::tuple("V", 1.0, "V1.dtu", 1), {"mV", 0.001, "mV.dtu", 1000}}) {
    const test::Rig rig({{.bits = 32, .inputs = {test::Dc(1)}}, {.serial = 2, .inputs = {test::Dc(2)}}});
    test::SaveSensors(1, "mV", 0.001);
    Program program;
    program.Edit([&](Settings& s) {
      SetRows(s, {{0, Kind::kDc}, {1, Kind::kDc}}, 0.1);
      platform::WriteField(s.file_base, QString(unit));
    });
    ASSERT_TRUE(WaitForLines(5, LogPath(QString(unit) + ".dtu")));
    for (const auto& [next_unit, next_volts_per_unit] : {std::pair("g", 0.1), {unit, volts_per_unit}}) {
      test::SaveSensors(1, next_unit, next_volts_per_unit);
      for (int i = 0; i < 500 && program.port().Conversion(0) != next_unit; ++i) QTest::qSleep(20);
      QTest::qSleep(300);
    }
    ASSERT_TRUE(WaitForLines(static_cast<int>(DataLines(LogPath(log)).size()) + 20, LogPath(log)));
    for (const QString& line : DataLines(LogPath(log))) {
      const double value = Cell(line, 0);
      EXPECT_TRUE(std::isnan(value) || std::abs(value - expected) < 0.01 * expected) << line.toStdString();
      EXPECT_NEAR(Cell(line, 1), 2000, 2) << "The other row lacks nothing.";
    }
  }
}

TEST(Stripchart, AnUnpluggedRowShowsNoDataAndEveryRowKeepsItsChannel) {
  const test::RigModule first{.serial = 1, .inputs = {test::Dc(1)}};
  const test::RigModule second{.serial = 2, .inputs = {test::Dc(2)}};
  const test::Rig rig({first, second});
  test::Client client;
  std::optional<test::Publisher> leaving(std::in_place, "leaving", 100);
  test::Publisher staying("staying", 100);
  ASSERT_EQ(client.WaitForChannel("staying"), 3);
  staying.Append(std::vector(100 * 300, 77.0f));
  ASSERT_TRUE(client.WaitForLevel("staying", 10, 77, 0));

  Program program;
  program.Edit([](Settings& s) { SetRows(s, {{0, Kind::kDc}, {1, Kind::kDc}}, 0.1); });
  Click(Control(program, "table"));
  const auto& table = Control<frame::CListCtrlEx>(program, "values");
  ASSERT_TRUE(WaitFor([&] { return std::abs(table.Number(0, CAllTable::kValue) - 1000) < 1; }));
  EXPECT_EQ(table.Text(1, CAllTable::kParameter), client.Commentary(1) + "(пст)");
  EXPECT_TRUE(WaitFor(
      [&] { return table.item(1, CAllTable::kLevel)->data(activex::LevelDelegate::kLevelRole).toDouble() > 0.1; }));

  rig.Rewrite(second);
  ASSERT_TRUE(WaitFor([&] { return table.Text(0, CAllTable::kValue) == "No Data"; }));
  EXPECT_TRUE(WaitFor([&] {
    const QString line = DataLines().value(DataLines().size() - 1);
    return line.section('\t', 1, 1) == "nan" && std::abs(Cell(line, 1) - 2000) < 1;
  }));

  test::Publisher twin("twin", 100);
  for (test::Publisher* publisher : {&staying, &twin}) ASSERT_EQ(publisher->SetID(0, 77), 0);
  client.WaitForChannel("twin");
  program.Edit([&](Settings& s) { SetRows(s, {{client.WaitForChannel("staying"), Kind::kDc}}, 0.1); });
  const int before = program.settings().rows.channels[0];
  leaving.reset();
  ASSERT_TRUE(WaitFor([&] { return program.settings().rows.channels[0] == before - 1; }));
  staying.Append(std::vector(100, 77.0f));
  EXPECT_TRUE(WaitFor([&] { return table.Number(0, CAllTable::kValue) == 77; }));
}

TEST(Stripchart, NoTwinIsRecordedInTheNameOfARowsChannel) {
  const test::Rig rig({.inputs = {test::Dc(0)}});
  test::Client client;
  const auto publish = [](const char* name, float level) {
    auto publisher = std::make_unique<test::LivePublisher>(name, 1000, [=](std::int64_t) { return level; });
    publisher->SetID(0, 77);
    return publisher;
  };
  auto earlier = publish("earlier", 5), chosen = publish("chosen", 7), twin = publish("twin", 3);
  Program program;
  program.Edit([&](Settings& s) {
    SetRows(s, {{0, Kind::kDc}, {0, Kind::kRms}, {client.WaitForChannel("chosen"), Kind::kDc}}, 0.1);
  });
  Click(Control(program, "table"));
  const auto& table = Control<frame::CListCtrlEx>(program, "values");
  const auto last_row_shows = [&](const char* value) {
    return WaitFor([&] { return table.Text(table.rowCount() - 1, CAllTable::kValue).trimmed().startsWith(value); });
  };
  ASSERT_TRUE(last_row_shows("7"));

  const int place = program.settings().rows.channels[2];
  ASSERT_TRUE(test::InModalDialog([&] { Click(Control(program, "parameters")); },
                                  [&](QWidget& dialog) {
                                    earlier.reset();
                                    ASSERT_TRUE(WaitFor([&] { return program.settings().rows.channels[2] != place; }));
                                    Click(Control(dialog, "apply"));
                                  }));
  EXPECT_EQ(program.settings().rows.channels[2], client.FindChannelByName("chosen"));
  EXPECT_TRUE(last_row_shows("7"));
  chosen.reset();
  EXPECT_TRUE(last_row_shows("No Data"));
  client.WaitSeconds(0, 2);
  EXPECT_TRUE(last_row_shows("No Data"));

  ASSERT_TRUE(test::InModalDialog([&] { Click(Control(program, "parameters")); },
                                  [&](QWidget& dialog) {
                                    Control<QSpinBox>(dialog, "count").setValue(1);
                                    Click(Control(dialog, "apply"));
                                  }));
  ASSERT_EQ(table.rowCount(), 2) << "The row in between was taken out.";
  client.WaitSeconds(0, 2);
  EXPECT_TRUE(last_row_shows("No Data"));
}

TEST(Stripchart, ARowStaysOnItsChannelWhenTheProgramThatPublishesItDeletesAnother) {
  const test::Rig rig({.inputs = {test::Dc(0)}});
  test::Client client;
  test::Publisher publisher("first", 100);
  ASSERT_EQ(publisher.AddVirtualChannel(1, 5), 0);
  publisher.VrtChnInfo(3, "a", "mV", 100, 10'000, 1, 1);
  publisher.VrtChnInfo(4, "b", "mV", 100, 10'000, 1, 1);
  const auto delete_first = [&] { EXPECT_EQ(publisher.DeleteVirtualChannel(0, 1), 0); };

  std::optional<Program> program(std::in_place);
  program->Edit([&](Settings& s) {
    SetRows(s, {{client.WaitForChannel("a"), Kind::kDc}, {client.WaitForChannel("b"), Kind::kDc}}, 0.1);
  });
  const auto stay = [&] {
    return WaitFor([&] {
      const auto& ids = program->settings().rows.channel_ids;
      return ids[0] == client.ChannelId(client.WaitForChannel("a")) &&
             ids[1] == client.ChannelId(client.WaitForChannel("b"));
    });
  };
  delete_first();
  EXPECT_TRUE(stay());
  EXPECT_TRUE(test::InModalDialog([&] { Click(Control(*program, "parameters")); },
                                  [&](QWidget& dialog) {
                                    delete_first();
                                    EXPECT_TRUE(stay());
                                    Click(Control(dialog, "apply"));
                                  }));
  EXPECT_TRUE(stay());
  delete_first();
  ASSERT_TRUE(WaitFor([&] { return program->channels().Count() == client.QuanChan(); }));
  program.reset();
  program.emplace();
  EXPECT_TRUE(stay()) << "closed at once, and started again";
}

TEST(Stripchart, ARecordThatBeginsOrEndsBesideTheOpenDialogMovesNoRow) {
  const test::Rig rig({.inputs = {test::Dc(1), test::Dc(2)}});
  Program program;
  program.Edit([](Settings& s) { SetRows(s, {{1, Kind::kDc}, {0, Kind::kDc}}, 0.1); });
  const auto is_playing = [&] { return program.channels().IsRecord(); };
  std::optional<test::LaggingRecord> record;
  const auto begin = [&] { return record.emplace(program.port()), WaitFor(is_playing); };
  const auto end = [&] {
    program.port().PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
    return WaitFor([&] { return !is_playing(); });
  };
  const auto apply_after = [&](const std::function<bool()>& event) {
    return test::InModalDialog([&] { Click(Control(program, "parameters")); },
                               [&](QWidget& dialog) {
                                 ASSERT_TRUE(event());
                                 Click(Control(dialog, "apply"));
                               });
  };
  const auto expect_rows = [&](int first, int second) {
    EXPECT_EQ(program.settings().rows.channels[0], first);
    EXPECT_EQ(program.settings().rows.channels[1], second);
  };
  ASSERT_TRUE(apply_after(begin));
  expect_rows(1, 0);
  ASSERT_TRUE(apply_after(end));
  expect_rows(1, 0);

  ASSERT_TRUE(begin());
  program.Edit([](Settings& s) { SetRows(s, {{0, Kind::kDc}, {0, Kind::kRms}}, 0.1); });
  expect_rows(0, 0);
  ASSERT_TRUE(end());
  EXPECT_TRUE(WaitFor([&] { return program.settings().rows.channels[0] == 1; }))
      << "A choice lasts as long as a record.";
  expect_rows(1, 0);

  const std::int32_t id = program.settings().rows.channel_ids[0];
  rig.UnplugAll();
  ASSERT_TRUE(WaitFor([&] { return program.channels()[0].is_demonstration; }));
  ASSERT_TRUE(begin());
  program.Edit([](Settings& s) { SetRows(s, {{0, Kind::kDc}, {0, Kind::kRms}}, 0.1); });
  ASSERT_TRUE(apply_after(end));
  EXPECT_EQ(program.settings().rows.channel_ids[0], id) << "It waits for its module.";
}

TEST(Stripchart, AnUnplugIsAGapInTheOneLog) {
  const test::RigModule module{.inputs = {test::Dc(1)}};
  const test::Rig rig(module);
  test::Client client;
  Program program;
  program.Edit([](Settings& s) { SetRows(s, {{0, Kind::kDc}}, 0.1); });
  const QString name = client.Commentary(0);
  const auto last_value = [] {
    const QStringList lines = DataLines();
    return lines.value(lines.size() - 1).section('\t', 1, 1);
  };
  for (int plug = 0; plug < 2; ++plug) {
    ASSERT_TRUE(WaitFor([&] { return std::abs(last_value().toDouble() - 1000) < 1; }));
    rig.UnplugAll();
    // The server then shows a demonstration.
    ASSERT_TRUE(WaitFor([&] { return client.Commentary(0) != name && last_value() == "nan"; }));
    const auto count = DataLines().size();
    ASSERT_TRUE(WaitForLines(static_cast<int>(count) + 25));
    EXPECT_EQ(last_value(), "nan");
    rig.Rewrite(module);
  }
  ASSERT_TRUE(WaitFor([&] { return std::abs(last_value().toDouble() - 1000) < 1; }));
  for (const QString& line : DataLines()) {
    EXPECT_TRUE(line.endsWith("nan") || std::abs(Cell(line, 0) - 1000) < 1) << line.toStdString();
  }
  EXPECT_EQ(QFileInfo(LogPath()).dir().entryList({"plot*.dtu"}), QStringList("plot.dtu"));
}

TEST(Stripchart, AnUnpluggedModuleRenamesNoOtherRowAndLeavesTheLogOne) {
  const test::RigModule first{.serial = 1, .inputs = {test::Dc(1)}}, second{.serial = 2, .inputs = {test::Dc(2)}};
  const test::Rig rig({first, second});
  Program program;
  program.Edit([](Settings& s) { SetRows(s, {{0, Kind::kDc}, {1, Kind::kDc}}, 0.1); });
  ASSERT_TRUE(WaitForLines(5));
  const auto has_first_row = [] { return !std::isnan(Cell(DataLines().back(), 0)); };
  rig.Rewrite(second);
  ASSERT_TRUE(WaitFor([&] { return !has_first_row() && std::abs(Cell(DataLines().back(), 1) - 2000) < 1; }));
  ASSERT_TRUE(WaitForLines(static_cast<int>(DataLines().size()) + 25));
  rig.Rewrite({first, second});
  ASSERT_TRUE(WaitFor(has_first_row));
  EXPECT_EQ(QFileInfo(LogPath()).dir().entryList({"plot*.dtu"}), QStringList("plot.dtu"));
}

TEST(Stripchart, ARateThatIsWrongForAMomentIsAShortGap) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Client client;
  client.WaitSeconds(0, 1);
  const frame::ChannelList channels = frame::ChannelList::Read(client);
  Settings settings;
  SetRows(settings, {{0, Kind::kDc}}, 0.1);
  std::atomic<float> latest = 0;
  RowReader reader(client, [&](const IntervalPoints& points) { latest = points.values[0]; });
  const auto has_value = [&] { return std::abs(latest - 1000) < 1; };
  reader.Start(settings, channels);
  ASSERT_TRUE(WaitFor(has_value));
  {
    const RowReader::Hold hold(reader);
    // As in the middle of a change of modules, whose list the window has read already.
    double& rate_hz = client.PointAllInfo().Module[0].Info.adc_rate_hz;
    const double own_hz = std::exchange(rate_hz, 100);
    reader.Start(settings, channels);
    rate_hz = own_hz;
    latest = 0;
  }
  EXPECT_TRUE(WaitFor(has_value));
}

TEST(Stripchart, ARowGoesOnWhenItsChannelsTimeIsSetBack) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Client client;
  test::Publisher sensor("Sensor", 100);
  const int channel = client.WaitForChannel("Sensor");
  Settings settings;
  SetRows(settings, {{channel, Kind::kDc}}, 0.1);
  std::atomic<float> latest = 0;
  RowReader reader(client, [&](const IntervalPoints& points) { latest = points.values[0]; });
  sensor.PutData(0, 50'000, std::vector(10, 1000.f));
  client.WaitUntil(channel, 50'000);
  reader.Start(settings, frame::ChannelList::Read(client));
  for (const auto& [first_s, level] : {std::pair(50'000, 1000.f), {1, 2000.f}}) {
    double end_s = first_s;
    const auto is_recorded = [&] {
      sensor.PutData(0, end_s += 0.1, std::vector(10, level));
      return latest == level;
    };
    EXPECT_TRUE(WaitFor(is_recorded)) << first_s;
  }
}

TEST(Stripchart, AnIntervalGoesOnWhenASensitivityChangesInItsLastDigitOrTheChannelGetsAnotherIdentity) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Client client;
  for (const bool is_moved : {false, true}) {
    const QString name = is_moved ? "Moved" : "Rescaled";
    test::Publisher source(name, 100, "mV", 32'768);
    const int channel = client.WaitForChannel(name);
    client.WaitSeconds(0, 1);
    client.WaitUntil(channel, source.Append(std::vector(100, 1000.f)));
    Settings settings;
    SetRows(settings, {{channel, Kind::kDc}}, 3);
    std::atomic<float> first = 0;
    RowReader reader(client, [&](const IntervalPoints& points) {
      if (first == 0) first = points.values[0];
    });
    reader.Start(settings, frame::ChannelList::Read(client));
    client.WaitUntil(channel, source.Append(std::vector(150, 1000.f)));
    QTest::qWait(200);
    const float range = std::nextafter(32'768.f, 0.f);
    if (is_moved) {
      ASSERT_EQ(source.SetID(0, 77), 0);
    } else {
      source.VrtChnInfo(0, name, "mV", 100, range, 1, 0.001f);
      ASSERT_TRUE(WaitFor([&] { return client.MaxLevel(channel) == range; }));
    }
    client.WaitUntil(channel, source.Append(std::vector(50, 1000.f)));
    QTest::qWait(200);
    reader.Start(settings, frame::ChannelList::Read(client));
    client.WaitUntil(channel, source.Append(std::vector(150, 2000.f)));
    EXPECT_TRUE(WaitFor([&] { return first != 0; }, std::chrono::seconds(5))) << "it has begun anew";
    EXPECT_NEAR(first, 3500 / 3.0, 1) << qPrintable(name);
  }
}

TEST(Stripchart, AChannelByAnotherClockIsRecordedAtOnceBesideTheOwn) {
  constexpr double kAheadS = 3600;
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Client client;
  const test::LivePublisher fetched(
      "Fetched", 100, [](std::int64_t) { return 2000; }, "mV", kAheadS);
  const int channel = client.WaitForChannel("Fetched");
  client.WaitUntil(channel, kAheadS);
  client.WaitSeconds(0, 2);
  Program program;
  program.Edit([&](Settings& s) { SetRows(s, {{0, Kind::kDc}, {channel, Kind::kDc}}, 0.1); });
  ASSERT_TRUE(WaitForLines(30));
  const QStringList lines = DataLines();
  EXPECT_LT(lines.size(), 60) << "Nothing is made up.";
  for (const QString& line : lines) {
    EXPECT_NEAR(Cell(line, 0), 1000, 1);
    EXPECT_EQ(Cell(line, 1), 2000);
    EXPECT_LT(std::abs(DateOf(line).secsTo(QDateTime::currentDateTime())), 10);
  }
}

TEST(Stripchart, ALineIsOfOneMomentHoweverFarTheModulesClocksHaveDriftedApart) {
  const test::Rig rig({.inputs = {test::Sine(0.05, 5), test::Sine(0.05, 5)}});
  test::Client client;
  client.WaitSeconds(0, 3);
  server::SharedState::Open()->ledger().drifted_ms[1] = 1000;
  Program program;
  program.Edit([](Settings& s) { SetRows(s, {{0, Kind::kDc}, {1, Kind::kDc}}, 0.1); });
  ASSERT_TRUE(WaitForLines(30));
  const QStringList lines = DataLines();
  for (int i = 10; i < 30; ++i) EXPECT_NEAR(Cell(lines[i], 1), Cell(lines[i - 10], 0), 1) << i;
}

TEST(Stripchart, AfterAKillTheChartShowsTheOldLinesAndTheLogGoesOn) {
  const test::Rig rig({.inputs = {test::Sine(0.37, 2)}});
  test::Client client;
  const auto set_up = [](Settings& s) {
    SetRows(s, {{0, Kind::kDc}}, 0.1);
    s.window = 1000;
    s.relative_time = 1;
  };
  test::Process process("stripchart");
  test::Panel panel;
  ASSERT_TRUE(panel.Attach(process.Id()) && panel.Edit<Settings>(set_up) && WaitForLines(12));
  process.Kill();
  const QStringList old_lines = DataLines();

  Program program;
  program.Edit(set_up);
  ASSERT_TRUE(WaitForLines(old_lines.size() + 3));
  Click(Control(program, "stop"));
  auto& chart = Control<glchart::CGlchartCtrl>(program, "chart");
  // Stopped, the log and the axis come to the same end.
  ASSERT_TRUE(WaitFor([&] {
    const QStringList lines = DataLines();
    const double before_s = static_cast<double>(DateOf(lines[0]).secsTo(DateOf(lines[old_lines.size()])));
    const double added_s = 0.1 * static_cast<double>(lines.size() - old_lines.size());
    return chart.Xend() > before_s + added_s - 0.01 && chart.Xend() < before_s + added_s + 1.01;
  }));
  EXPECT_EQ(DataLines().mid(0, old_lines.size()), old_lines);
  EXPECT_TRUE(WaitFor([&] {
    const QStringList lines = DataLines();
    chart.SaveGLDataToFile(test::ScratchPath("chart.dtu"));
    const auto table = formats::ParseTable(test::ReadFile(test::ScratchPath("chart.dtu")), formats::TableVariant::kDtu);
    std::vector<float> curve = table.columns.at(1).values;
    std::erase_if(curve, [](float value) { return !(value > -1e30f); });  // While no program was there.
    const auto shows = [](float shown, const QString& line) { return std::abs(Cell(line, 0) - shown) < 0.01; };
    return std::ssize(curve) >= lines.size() && std::ranges::equal(std::span(curve).last(lines.size()), lines, shows);
  }));
}

TEST(Stripchart, AStepOfTheClockMovesTheDatesAndLosesNoPoint) {
  const test::SteppedClock clock;
  const test::Rig rig({.inputs = {test::Sine(0.5, 2)}});
  test::Client client;
  test::Process process("stripchart");
  test::Panel panel;
  const auto set_up = [](Settings& s) { SetRows(s, {{0, Kind::kDc}}, 0.1); };
  ASSERT_TRUE(panel.Attach(process.Id()) && panel.Edit<Settings>(set_up) && WaitForLines(3));
  for (const int step_s : {3600, -3600}) {
    clock.Set(step_s);
    ASSERT_TRUE(WaitFor([&] {
      const QDateTime dated = DateOf(DataLines().back());
      return dated.isValid() && std::abs(QDateTime::currentDateTime().secsTo(dated) - step_s) < 60;
    })) << step_s;
    ASSERT_TRUE(WaitForLines(DataLines().size() + 3));
  }
  // Evenly spaced points of a sine, here 18° apart, follow from their neighbours.
  const QStringList lines = DataLines();
  for (int i = 2; i + 1 < lines.size(); ++i) {
    EXPECT_NEAR(Cell(lines[i - 1], 0) + Cell(lines[i + 1], 0), 2 * std::cos(std::numbers::pi / 10) * Cell(lines[i], 0),
                2)
        << i;
  }
}

TEST(Stripchart, APlayedRecordGivesAPointForEachIntervalAndASeekGivesNone) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  Program program;
  test::LaggingRecord record(program.port());
  ASSERT_TRUE(WaitFor([&] { return program.channels().Names().contains("Tone2"); }));
  program.Edit([](Settings& s) {
    SetRows(s, {{1, Kind::kPhase}, {0, Kind::kRms}}, 0.5);
    s.reference_hz = 1000;
  });
  ASSERT_TRUE(record.PlayToEnd());
  ASSERT_TRUE(WaitForLines(8));
  // A sine comes 90° after the cosine.
  EXPECT_NEAR(Cell(DataLines()[2], 0), 90 + 30, 0.1);
  EXPECT_NEAR(std::abs(Cell(DataLines()[7], 0)), 90 + 90, 0.1);

  // The record is made longer, and the window is too busy to take the seek's event in at once.
  const server::ServerInfoS& server = program.port().PointAllInfo();
  ASSERT_TRUE(WaitFor([&] { return server.ReaderCommand == server::PlaybackCommand::kIdle; }));
  for (const QFileInfo& file : QDir(platform::ReadPathField(server.ReaderFolder)).entryInfoList({"*.ana"})) {
    ASSERT_TRUE(QFile::resize(file.filePath(), 100 * 25'000 * sizeof(float)));
  }
  record.Seek(90);
  QTest::qSleep(300);
  ASSERT_TRUE(WaitFor([&] { return program.port().CurrentTime(0) >= 90; }));
  // Nor does a start that leaps ahead give points from before it.
  for (const auto& [start_s, lines] : {std::pair(95.7, 9), {99.2, 11}}) {
    ASSERT_TRUE(record.PlayToEnd(start_s));
    QTest::qSleep(300);
    ASSERT_TRUE(WaitForLines(lines));
  }
  program.Shutdown();
  EXPECT_TRUE(DataLines().filter("nan").isEmpty());
  EXPECT_LE(DataLines().size(), 8 + 10);
}

TEST(Stripchart, APlayedRecordStaysOutOfTheLogOfTheLiveChannelWithItsName) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  Program program;
  program.Edit([](Settings& s) { SetRows(s, {{0, Kind::kDc}}, 0.1); });
  ASSERT_TRUE(WaitForLines(5));

  test::LaggingRecord record(program.port(), program.channels()[0].name + "\nCONVERT mV");
  ASSERT_TRUE(WaitFor([&] { return program.channels().IsRecord(); }));
  ASSERT_TRUE(record.PlayToEnd(0.3));
  EXPECT_TRUE(WaitForLines(30, LogPath("plot1.dtu")));
  EXPECT_TRUE(DataLines(LogPath("plot1.dtu")).filter("nan").isEmpty()) << "There is no line from before the start.";
  const auto leave = [&] {
    program.port().PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
    return WaitFor([&] { return !program.channels().IsRecord(); }) &&
           WaitForLines(static_cast<int>(DataLines().size()) + 5);
  };
  ASSERT_TRUE(leave());
  // The server still stands at the end of the first record when it enters another.
  const test::LaggingRecord other(program.port());
  ASSERT_TRUE(WaitFor([&] { return program.channels().IsRecord(); }));
  ASSERT_TRUE(leave());
  QDateTime latest = DateOf(DataLines()[0]);
  for (const QString& line : DataLines()) {
    EXPECT_TRUE(line.endsWith("nan") || std::abs(Cell(line, 0) - 1000) < 1) << line.toStdString();
    EXPECT_GE(latest.secsTo(DateOf(line)), 0) << line.toStdString();
    latest = std::max(latest, DateOf(line));
  }
}

TEST(Stripchart, NoLineStandsTwiceAfterAnotherIntervalOrAHeldUpWindow) {
  const test::Rig rig({.inputs = {test::Sine(0.01, 2)}});  // It rises for 25 s.
  Program program;
  for (const double interval_s : {0.1, 0.2, 0.1}) {
    program.Edit([&](Settings& s) { SetRows(s, {{0, Kind::kDc}}, interval_s); });
    ASSERT_TRUE(WaitForLines(static_cast<int>(DataLines().size()) + 7));
  }
  server::ServerInfoS& server = program.port().PointAllInfo();
  const test::LaggingRecord record(program.port());
  const auto wait_without_events = [&](server::PlaybackMode mode) {
    for (int i = 0; i < 500 && server.ReaderMode != mode; ++i) QTest::qSleep(20);
    return server.ReaderMode == mode;
  };
  ASSERT_TRUE(wait_without_events(server::PlaybackMode::kPlayback));
  server.ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(wait_without_events(server::PlaybackMode::kLive));
  QTest::qSleep(2300);
  ASSERT_TRUE(WaitForLines(static_cast<int>(DataLines().size()) + 20));

  const QStringList lines = DataLines();
  int steps_back = 0;
  for (int i = 1; i < lines.size(); ++i) {
    if (Cell(lines[i], 0) > Cell(lines[i - 1], 0)) continue;
    ++steps_back;
    EXPECT_LT(Cell(lines[i], 0), 20) << "What came while the window was held up is missing.";
  }
  EXPECT_EQ(steps_back, 1) << "The acquisition has begun anew.\n" << lines.join('\n').toStdString();
}

TEST(Stripchart, TheButtonsSteerTheAxisTheSnapshotAndTheParameters) {
  using namespace std::chrono_literals;
  const test::Rig rig({.inputs = {test::Dc(1)}});
  const QDateTime saturday(QDate(2024, 3, 9), QTime(23, 59, 59));
  test::FakeClock clock{platform::Clock::WallTime(std::chrono::seconds(saturday.toSecsSinceEpoch()))};
  Program program(clock);
  auto& chart = Control<glchart::CGlchartCtrl>(program, "chart");
  const auto fill_in = [](QWidget& dialog) {
    Control<QLineEdit>(dialog, "interval").setText("0.1");
    Control<QComboBox>(dialog, "window").setEditText("100");
    for (const char* name : {"write_file", "daily"}) Click(Control(dialog, name));
  };
  ASSERT_TRUE(test::InModalDialog([&] { QTest::keyClick(&program, Qt::Key_Escape); }, fill_in));
  EXPECT_EQ(program.settings().interval, 5);
  ASSERT_TRUE(test::InModalDialog([&] { Click(Control(program, "parameters")); },
                                  [&](QWidget& dialog) {
                                    fill_in(dialog);
                                    Click(Control(dialog, "apply"));
                                  }));
  EXPECT_EQ(chart.Size(), 1000);
  EXPECT_EQ(chart.AltCoords(), 2);
  ASSERT_TRUE(WaitForLines(2, LogPath("plot2024-03-09.dtu")));
  clock.Advance(2s);
  ASSERT_TRUE(WaitForLines(2, LogPath("plot2024-03-10.dtu")));

  Click(Control(program, "stop"));
  EXPECT_EQ(test::TextOf(Control(program, "stop")), "Старт");
  const QString snapshot = test::ChooseFile([&] { Click(Control(program, "save")); });
  EXPECT_EQ(QFileInfo(snapshot).fileName(), "plot_001.dtu");
  EXPECT_TRUE(WaitFor([&] {
    return DataLines(snapshot) == DataLines(LogPath("plot2024-03-09.dtu")) + DataLines(LogPath("plot2024-03-10.dtu"));
  }));

  EXPECT_FALSE(Control(program, "shift").isEnabled());
  Click(Control(program, "relative"));
  EXPECT_EQ(chart.AltCoords(), 0);
  chart.SetMathdx(10);
  chart.SetMathlx(chart.Xfirst() + 40);
  const double end = chart.Xend();
  Click(Control(program, "stop"));
  ASSERT_TRUE(WaitFor([&] { return chart.Xend() > end + 0.25; }));
  EXPECT_NEAR(chart.Mathlx() - chart.Xfirst(), 40, 1e-6);
  EXPECT_NEAR(chart.Mathdx(), 10, 1e-6);

  Click(Control(program, "shift"));
  test::Type(Control(program, "position"), "30");
  EXPECT_EQ(chart.Xfirst(), -70);
  EXPECT_EQ(chart.Xend(), 30);
  Click(Control(program, "stop"));
  Click(Control(program, "reset"));
  EXPECT_TRUE(std::isnan(program.recording().history().Value(0, 999)));
  EXPECT_TRUE(test::InModalDialog([&] { Click(Control(program, "save")); },
                                  [](QWidget& box) { EXPECT_EQ(test::TextOf(box), frame::kNoResultToSaveText); }));
}

TEST(Stripchart, AHostSetsItUpAndFetchesValues) {
  const test::Rig rig({.inputs = {test::Dc(1), test::Dc(2)}});
  test::HostedProgram program("stripchart");
  const std::pair<int, double> commands[] = {{0, 2},  {0, 240}, {1, 9},   {2, 10},   {1, 0},  {2, 4},
                                             {3, 1},  {5, 0},   {9, 1},   {7, 1},    {8, 50}, {6, 1},
                                             {10, 1}, {11, -3}, {13, 60}, {12, 1e9}, {16, 1}};
  for (const auto& [code, value] : commands) program.SetParam(code, value);
  program.SetText(15, "../../hosted");
  program.SetParam(14, 1);
  EXPECT_TRUE(program.WaitForValue(2000, 1));
  ASSERT_TRUE(WaitForLines(1, LogPath("hosted.dtu")));

  test::Panel panel;
  ASSERT_TRUE(panel.Attach(program.ProcessId()));
  const auto settings = panel.Get<Settings>();
  EXPECT_EQ(settings.rows.count, 2);
  EXPECT_EQ(settings.rows.kinds[1], Kind::kFrequency);
  EXPECT_EQ(settings.Points(), 10);
  EXPECT_EQ(settings.reference_hz, 60);
  EXPECT_TRUE(settings.relative_time && settings.table_shown && !settings.axis_shift);

  program.SetParam(16, 2);
  EXPECT_TRUE(program.WaitForValue(100'000, 0));
  program.SetParam(12, 3);
  program.SetParam(16, 4);
  EXPECT_TRUE(WaitFor([&] { return program.NextResult() == std::vector<float>(3); }));
}

}  // namespace
}  // namespace qelora::stripchart
