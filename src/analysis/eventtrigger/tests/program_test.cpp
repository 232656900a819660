#include <gmock/gmock.h>

#include <QDir>
#include <QTest>
#include <csignal>
#include <limits>
#include <numbers>
#include <thread>

#include "activex/tracklevel/tracklevel_ctrl.h"
#include "analysis/eventtrigger/main_dialog.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/signals.h"

namespace qelora::eventtrigger {
namespace {

using pathctl::CPathctlCtrl;
using test::Click;
using test::Control;
using test::WaitFor;
using namespace std::chrono_literals;

QELORA_INSTRUMENT_SCENARIO(eventtrigger, .settings_file = "eventtrigger01.cfg", .block_size = 760, .copy_data_code = 2,
                           .family = frame::Family::kFrame, .probe = {680, 30'000}, .fitted = {696, 64});

QStringList EventFiles() {
  QStringList paths;
  for (const QFileInfo& file : QDir(CPathctlCtrl::Pathctl(pathctl::kDirResult)).entryInfoList({"eventtrigger_*.dtu"})) {
    paths << file.filePath();
  }
  return paths;
}

/// A published channel of 1000 Hz beside the rig's 25 kHz. Its time goes on only when a test feeds it.
class Tone : public testing::Test {
 protected:
  Tone() { Feed(1, 100); }

  /// Of 100 Hz.
  void Feed(double seconds, double peak_mv) {
    input_.Append(test::SineBlock(std::lround(seconds * 1000), 0.1, peak_mv));
  }
  void FeedBurst(double before_s, double burst_s, double after_s) {
    Feed(before_s, 100);
    Feed(burst_s, 1000);
    Feed(after_s, 100);
  }

  test::Rig rig_{test::RigModule{.inputs = {test::Dc(0)}}};
  test::Publisher input_{"Тон", 1000};
  test::Client client_;
  const int channel_ = client_.WaitForChannel("Тон");
};

class ToneAndWindow : public Tone {
 protected:
  ToneAndWindow() {
    dialog_.Edit([&](Settings& s) {
      s.ChooseChannel(0, channel_);
      s.saves_events = s.keeps_log = 1;
    });
  }

  QStringList Comments() const {
    QStringList comments;
    for (int row = 0; row < list_.rowCount(); ++row) comments << list_.Text(row, 4);
    return comments;
  }
  [[nodiscard]] bool WaitForRows(const QString& comment, int count) const {
    return WaitFor([&] { return Comments().filter(comment).size() == count; });
  }
  QStringList Log() const {
    const QString name = QString::asprintf("eventtrigger%02d.log", dialog_.InstanceNumber());
    return platform::ReadTextLines(pathctl::ConfigPath(name)).value_or(QStringList());
  }

  test::RunningDialog<CEventsDetectionDlg> dialog_;
  frame::CListCtrlEx& list_ = Control<frame::CListCtrlEx>(dialog_, "events");
};

TEST(EventtriggerChannel, IsTheChosenOneAgainWithItsBandWhenItIsBackOrARecordIsClosed) {
  const test::Rig rig({.rate_hz = 10'000, .inputs = {test::Dc(0), test::Dc(0)}});
  std::optional<test::Publisher> chosen(std::in_place, "Тон", 1000);
  test::Client client;
  test::RunningDialog<CEventsDetectionDlg> dialog;
  const int channel = client.WaitForChannel("Тон");
  dialog.Edit([&](Settings& s) { s.ChooseChannel(0, channel); });
  dialog.Edit([&](Settings& s) { s.band = {33, 77}; });
  const auto is_on = [&](const QString& name, double low_hz) {
    return WaitFor([&] {
      const Settings& s = dialog.settings();
      return dialog.channels()[s.channels[0]].name == name && s.band.low_hz == low_hz;
    });
  };
  const auto has_left = [&] { return dialog.channels()[dialog.settings().channels[0]].has_left; };
  chosen.reset();
  ASSERT_TRUE(WaitFor(has_left));
  EXPECT_TRUE(is_on("Тон", 33));
  std::ignore = test::InModalDialog([&] { Click(Control(dialog, "parameters")); },
                                    [](QWidget& parameters) { static_cast<QDialog&>(parameters).accept(); });
  EXPECT_TRUE(is_on("Тон", 33)) << "nothing else was chosen";
  chosen.emplace("Тон", 1000);
  ASSERT_TRUE(WaitFor([&] { return !has_left(); }));
  EXPECT_TRUE(is_on("Тон", 33));

  const QString input = client.Commentary(1);

  dialog.Edit([&](Settings& s) { s.ChooseChannel(0, 1); });
  dialog.Edit([&](Settings& s) { s.band = {444, 777}; });
  const test::LaggingRecord record(dialog.port());
  ASSERT_TRUE(is_on("Tone2", 250));
  const auto leave = [&] {
    dialog.port().PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
    return WaitFor([&] { return !dialog.channels().IsRecord(); });
  };
  EXPECT_TRUE(leave() && is_on(input, 444));

  const test::LaggingRecord second(dialog.port());
  ASSERT_TRUE(is_on("Tone2", 250));
  ASSERT_TRUE(test::InModalDialog([&] { Click(Control(dialog, "parameters")); },
                                  [&](QWidget& parameters) {
                                    ASSERT_TRUE(leave());
                                    static_cast<QDialog&>(parameters).accept();
                                  }));
  EXPECT_EQ(dialog.channels()[dialog.settings().channels[0]].name, input) << "confirmed in an open dialog";
}

class InEitherMode : public ToneAndWindow, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(Monitoring, InEitherMode, testing::Bool());

TEST_P(InEitherMode, ABurstIsListedLoggedSavedAndPublished) {
  dialog_.Edit([&](Settings& s) {
    s.monitoring = GetParam();
    s.publishes = 1;
  });
  const int published = client_.WaitForChannel(QString("eventtrigger %1").arg(dialog_.InstanceNumber()));
  // The server's notice of the new channel restarts the detector, which may then miss the first of these seconds.
  Feed(1, 100);
  std::ignore = WaitFor([&] { return client_.CurrentTime(published) >= 2; }, std::chrono::seconds(3));
  Feed(1, 100);
  client_.WaitUntil(published, 3);
  Click(Control(dialog_, "pause"));
  EXPECT_EQ(dialog_.windowTitle(), "Детектор STA/LTA - Пауза");

  // The step is at 6 s. The file needs two more lengths of the event.
  FeedBurst(3, 1, 1);
  ASSERT_TRUE(WaitForRows("Основной период", 1));
  client_.WaitUntil(published, 8);
  EXPECT_TRUE(EventFiles().isEmpty());
  EXPECT_EQ(dialog_.windowTitle(), "Детектор STA/LTA");
  Feed(2, 100);
  ASSERT_TRUE(WaitForRows("Записан dtu-файл", 1));

  const std::vector<float> detection = client_.ReadAt(published, 8, 2000);
  const auto start_ms = std::ranges::find_if(detection, [](float d) { return d > 3; }) - detection.begin();
  EXPECT_NEAR(start_ms, 10, 3);

  const QStringList comments = Comments();
  ASSERT_EQ(comments.size(), 7);
  EXPECT_EQ(comments[1], "Превышен порог детектирования");
  EXPECT_NEAR(comments[2].section("= ", 1).toDouble(), 9.8, 0.2);
  EXPECT_EQ(comments[4], "Основной период за время события 0.01 сек");
  EXPECT_EQ(comments[5], "Событие завершено");
  const QDateTime listed = QDateTime::fromString(list_.Text(1, 0), "dd:MM:yyyy hh.mm.ss");
  EXPECT_NEAR(listed.toSecsSinceEpoch(), client_.GetStartTime() + 6.01, 0.6);

  const auto line = [&](int row) { return list_.Text(row, 0) + '\t' + list_.Text(row, 1) + "\t\t\t" + comments[row]; };
  EXPECT_EQ(Log(), (QStringList{line(1), line(5), line(2), line(3), "\t\t\t\t\t\t" + comments[4], line(6)}));

  const QStringList lines = *platform::ReadTextLines(EventFiles().value(0));
  const QDateTime begin =
      NearestSecond(client_.StartTimeByClock() + 6 + start_ms / 1000.0 - 0.4 * (lines.size() - 9) / 1000);
  EXPECT_EQ(
      lines.first(9),
      (QStringList{"Временная реализация сигналов", "Полосовая фильтрация исходного сигнала:", "\tFmin = 10 Гц",
                   "\tFmax = 400 Гц", "Частотный диапазон - от 0 Гц до 500.000000 Гц",
                   begin.toString("Дата : dd.MM.yyyy"), begin.toString("Время : hh:mm:ss"), "Время\tТон", "сек\tmV"}));
  const QStringList rows = lines.mid(9);
  EXPECT_NEAR(rows.size(), 5345, 30);
  EXPECT_NEAR(start_ms + rows.size() / 5, 1078, 10);
  EXPECT_TRUE(rows[1].startsWith("0.001000\t"));
  const auto level = [](const QString& row) { return std::abs(row.section('\t', 1).toDouble()); };
  EXPECT_NEAR(list_.Number(3, 1), level(std::ranges::max(rows, {}, level)), 5);
  const auto is_loud = [&](const QString& row) { return level(row) > 300; };
  EXPECT_NEAR(std::ranges::find_if(rows, is_loud) - rows.begin(), 0.4 * rows.size(), 12);

  auto& chart = Control<glchart::CGlchartCtrl>(dialog_, "x");
  EXPECT_EQ(chart.Number(), GetParam() ? 2 : 1);
  chart.AutoScaleY();
  EXPECT_NEAR(chart.Mathdy(), 2400, 200);
}

TEST_F(ToneAndWindow, FiveBurstsGiveAllTheirRowsAndFilesWhileTheWindowIsHeldUp) {
  for (int burst = 0; burst < 5; ++burst) FeedBurst(1, 0.5, 0.5);
  Feed(3, 100);
  const QDeadlineTimer patience(test::kPatience);
  while (EventFiles().size() < 5 && !patience.hasExpired()) std::this_thread::sleep_for(std::chrono::milliseconds(20));
  ASSERT_EQ(EventFiles().size(), 5);
  EXPECT_EQ(list_.rowCount(), 1);

  ASSERT_TRUE(WaitForRows("Основной период", 5) && WaitForRows("Записан dtu-файл", 5));
  const QStringList comments = Comments();
  for (int row = 0; row < comments.size(); ++row) {
    EXPECT_EQ(comments[row].startsWith("Превышен"), comments.value(row + 4) == "Событие завершено") << row;
  }
}

TEST_F(ToneAndWindow, ARestartAndTheCloseWriteTheFileThatStillWaits) {
  FeedBurst(3, 1, 0.5);
  ASSERT_TRUE(WaitForRows("Событие завершено", 1));
  Click(Control(dialog_, "start_stop"));
  ASSERT_TRUE(WaitForRows("Записан dtu-файл", 1));
  Click(Control(dialog_, "start_stop"));
  EXPECT_EQ(test::TextOf(Control(dialog_, "countdown")), "0.4");

  FeedBurst(3, 1, 0.5);
  ASSERT_TRUE(WaitForRows("Событие завершено", 2));
  dialog_.Shutdown();
  ASSERT_EQ(EventFiles().size(), 2);
  for (const QString& path : EventFiles()) EXPECT_NEAR(platform::ReadTextLines(path)->size() - 9, 2138 + 1490, 20);
  EXPECT_EQ(Log().filter("Основной период").size(), 2);
  EXPECT_EQ(Log().filter("\t\t\t\tОстановка детектора").size(), 1);
}

TEST_F(ToneAndWindow, AStopEndsTheRunningEventAndSavesIt) {
  Feed(3, 100);
  Feed(0.5, 1000);
  ASSERT_TRUE(WaitForRows("Превышен порог", 1));
  Click(Control(dialog_, "start_stop"));
  EXPECT_EQ(Comments().mid(2), (QStringList{"Событие завершено", "Остановка детектора"}));
  ASSERT_TRUE(WaitForRows("Основной период", 1) && WaitForRows("Записан dtu-файл", 1));
  // Two lengths of the event before it, and the event as far as it has come.
  EXPECT_NEAR(platform::ReadTextLines(EventFiles().value(0))->size() - 9, 3 * 490, 15);
}

TEST_F(ToneAndWindow, DetectionOutlastsAnUnwritableFolderAndAStretchOfNan) {
  const QString folder = QDir::cleanPath(CPathctlCtrl::Pathctl(pathctl::kDirResult));
  ASSERT_TRUE(QDir(folder).removeRecursively());
  test::WriteFile(folder, "in the way");
  FeedBurst(1, 0.5, 2);
  EXPECT_TRUE(WaitFor([] { return test::CountInJournal("Ошибка при записи dtu-файла. Файл не создан") == 1; }));

  input_.Append(std::vector(700, std::numeric_limits<float>::quiet_NaN()));
  FeedBurst(1.3, 0.5, 1);
  EXPECT_TRUE(WaitForRows("Событие завершено", 2));
}

TEST_F(ToneAndWindow, TheDialogClampsEachEditAndMovesItsSliders) {
  ASSERT_TRUE(test::InModalDialog([&] { QTest::keyClick(&dialog_, Qt::Key_Escape); },
                                  [](QWidget& form) {
                                    const auto typed = [&](const char* name, const char* text) {
                                      test::Type(Control(form, name), text);
                                      return test::TextOf(Control(form, name));
                                    };
                                    EXPECT_EQ(test::TextOf(Control(form, "interval")), "20.00 сек");
                                    Click(Control(form, "monitoring"));
                                    EXPECT_EQ(typed("compression", "100"), "1000");
                                    EXPECT_EQ(test::TextOf(Control(form, "interval")), "5.56 часов");
                                    EXPECT_EQ(typed("threshold", "-5"), "3");
                                    EXPECT_EQ(typed("threshold", "5"), "5");
                                    EXPECT_EQ(typed("high_edge", "200"), "200");
                                    EXPECT_EQ(Control<activex::CTracklevelCtrl>(form, "low_edge_slider").Maximum(),
                                              200);
                                    EXPECT_EQ(typed("short_window", "0.1"), "0.1");
                                    EXPECT_EQ(Control<activex::CTracklevelCtrl>(form, "long_window_slider").Value(), 1);
                                    QTest::keyClick(&Control(form, "long_window_slider"), Qt::Key_End);
                                    EXPECT_EQ(test::TextOf(Control(form, "long_window")), "16.36");

                                    Click(Control(form, "vector"));
                                    test::Choose(Control<QComboBox>(form, "channel_z"), 0);
                                    EXPECT_EQ(test::TextOf(Control(form, "channel_z")), "Тон");
                                    Click(Control(form, "apply"));
                                  }));
  const Settings& s = dialog_.settings();
  EXPECT_EQ(std::tuple(s.components, s.channels[2], s.threshold, s.band.high_hz, s.short_samples, s.long_samples),
            std::tuple(3, channel_, 5, 200, 100, 16'363));
  EXPECT_TRUE(Control(dialog_, "z").isVisible());
  EXPECT_EQ(test::CountInJournal("Переходим на сигнал 3D"), 1);
  EXPECT_EQ(test::CountInJournal("Новая частота среза ФНЧ = 200.00"), 1);
}

TEST_F(ToneAndWindow, AnOpenDialogKeepsToTheChosenChannelWhileTheListShifts) {
  const auto confirm_later = [&](QWidget& form) {
    rig_.Rewrite({test::RigModule{.inputs = {test::Dc(0)}}, test::RigModule{.serial = 7, .inputs = {test::Dc(1)}}});
    ASSERT_TRUE(WaitFor([&] { return dialog_.channels()[channel_ + 1].name == "Тон"; }));
    EXPECT_EQ(test::TextOf(Control(form, "channel_y")), "Тон");
    Click(Control(form, "apply"));
  };
  ASSERT_TRUE(test::InModalDialog([&] { QTest::keyClick(&dialog_, Qt::Key_Escape); }, confirm_later));
  EXPECT_EQ(dialog_.channels()[dialog_.settings().channels[0]].name, "Тон");
}

TEST_F(ToneAndWindow, AnotherProgramsChannelDoesNotRestartIt) {
  Feed(2, 100);
  ASSERT_TRUE(WaitFor([&] { return !Control(dialog_, "countdown").isVisible(); }));
  const int count = dialog_.channels().Count();
  const test::Publisher other("Другой", 1000);
  ASSERT_TRUE(WaitFor([&] { return dialog_.channels().Count() > count; }));
  FeedBurst(0.1, 0.25, 2);  // A warm-up would outlast it.
  EXPECT_TRUE(WaitForRows("Событие завершено", 1));
}

TEST_F(ToneAndWindow, ANewUnitBeginsAnewAndFilesNameItsChannelAsItIsCalledAtTheEnd) {
  const auto describe = [&](const QString& name, const QString& unit) {
    input_.VrtChnInfo(0, name, unit, 1000, 10'000, 0.1f, 1);
    return WaitFor([&] {
      const frame::ChannelInfo& signal = dialog_.channels()[dialog_.settings().channels[0]];
      return signal.name == name && signal.unit == unit;
    });
  };
  ASSERT_TRUE(describe("Тон", "g"));
  FeedBurst(3, 1, 0.5);
  ASSERT_TRUE(WaitForRows("Событие завершено", 1));
  ASSERT_TRUE(describe("Новый", "g"));
  Click(Control(dialog_, "start_stop"));
  ASSERT_TRUE(WaitForRows("Записан dtu-файл", 1));
  const QStringList lines = platform::ReadTextLines(EventFiles().value(0)).value_or(QStringList());
  EXPECT_EQ(lines.mid(7, 2), (QStringList{"Время\tНовый", "сек\tg"}));
}

TEST(EventtriggerMonitoring, GoesOnAfterARecordAndATimedStart) {
  const test::Rig rig({.inputs = {test::Sine(1000, 1)}});
  test::Client client;
  test::RunningDialog<CEventsDetectionDlg> dialog;
  dialog.Edit([](Settings& s) { s.monitoring = 1; });
  const auto count_points = [&] {
    const QString path = test::ScratchPath("monitored.dtu");
    Control<glchart::CGlchartCtrl>(dialog, "x").SaveGLDataToFile(path);
    const QStringList lines = platform::ReadTextLines(path).value();
    return std::ranges::count_if(lines, [](const QString& line) { return line.section('\t', -1).toDouble() > 900; });
  };
  ASSERT_TRUE(WaitFor([&] { return count_points() >= 3; }));

  const test::LaggingRecord record(client);
  ASSERT_TRUE(WaitFor([&] { return dialog.channels().IsRecord(); }));
  const auto before_record = count_points();
  client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(WaitFor([&] { return count_points() != before_record; }));
  EXPECT_GT(count_points(), before_record);

  const auto before_start = count_points();
  client.StartAnew();
  client.WaitSeconds(0, 1.5);
  EXPECT_GT(count_points(), before_start);
}

TEST_F(ToneAndWindow, AVectorsAbsentComponentNeitherRestartsNorStartsIt) {
  std::optional<test::Publisher> second(std::in_place, "Второй", 1000);
  second->Append(test::SineBlock(1000, 0.1, 100));
  const int index = client_.WaitForChannel("Второй");
  dialog_.Edit([&](Settings& s) {
    s.components = kVectorComponents;
    s.publishes = 1;
    s.ChooseChannel(1, index);
    s.ChooseChannel(2, channel_);
  });
  const auto is_absent = [&] { return dialog_.channels()[dialog_.settings().channels[1]].own; };
  ASSERT_TRUE(WaitFor([&] { return dialog_.channels().CountOwn() == 1; }));
  const QWidget& countdown = Control(dialog_, "countdown");
  ASSERT_TRUE(WaitFor([&] {
    if (!countdown.isVisible()) return true;
    Feed(0.1, 100);
    second->Append(test::SineBlock(100, 0.1, 100));
    return false;
  }));
  second.reset();
  ASSERT_TRUE(WaitFor(is_absent));
  EXPECT_FALSE(countdown.isVisible()) << "a restart would warm up";

  second.emplace("Второй", 1000);
  ASSERT_TRUE(WaitFor([&] { return !is_absent(); }));
  Click(Control(dialog_, "start_stop"));
  second.reset();
  ASSERT_TRUE(WaitFor(is_absent));
  EXPECT_EQ(test::TextOf(Control(dialog_, "start_stop")), "Старт");
}

TEST_F(ToneAndWindow, ASlowChannelIsRefusedAndTheSettingsStay) {
  test::Publisher slow("Медленный", 50);
  const int index = client_.WaitForChannel("Медленный");
  dialog_.Edit([&](Settings& s) {
    for (int c = 0; c < kVectorComponents; ++c) s.ChooseChannel(c, index);
  });
  EXPECT_EQ(test::CountInJournal("некорректрными частотами"), 1);
  EXPECT_EQ(dialog_.channels()[dialog_.settings().channels[0]].name, "Тон");
}

TEST_F(ToneAndWindow, KeepsToAChannelThatBecomesTooSlowWhileTheListShifts) {
  dialog_.Edit([&](Settings& s) {
    for (int c = 0; c < kVectorComponents; ++c) s.ChooseChannel(c, channel_);
  });
  rig_.Rewrite({test::RigModule{.inputs = {test::Dc(0)}}, test::RigModule{.serial = 7, .inputs = {test::Dc(1)}}});
  input_.VrtChnInfo(0, "Тон", "mV", 50, 100, 0.1f, 1);
  // Both changes are there before the dialog hears of one.
  while (client_.QuanChan() < 3 || client_.Frequency(channel_ + 1) != 50) std::this_thread::sleep_for(1ms);
  ASSERT_TRUE(WaitFor([&] { return dialog_.channels().Count() == 3; }));
  EXPECT_EQ(dialog_.settings().channels[0], channel_ + 1);
}

TEST_F(Tone, BandAndWindowsOfAChannelWithAnotherRateSurviveARestart) {
  for (const bool is_first_run : {true, false}) {
    test::Process program("eventtrigger");
    test::Panel panel;
    ASSERT_TRUE(panel.Attach(program.Id()));
    if (is_first_run) {
      ASSERT_TRUE(panel.Edit<Settings>([&](Settings& s) { s.ChooseChannel(0, channel_); }));
      ASSERT_TRUE(panel.Edit<Settings>([](Settings& s) { s.band = {33, 77}, s.windows = {0.06, 0.65}; }));
    }
    const auto s = panel.Get<Settings>();
    EXPECT_EQ(std::tuple(s.band.low_hz, s.band.high_hz, s.short_samples, s.long_samples), std::tuple(33, 77, 60, 650));
    program.Signal(SIGTERM);
    ASSERT_EQ(program.WaitForExit(), 0);
  }
}

TEST(OnTheRig, EachChartFitsItsFirstSignalAndThatOfAnotherUnit) {
  const test::Rig rig({.inputs = {test::Sum({test::Dc(5), test::Sine(2500, 1)}), test::Sine(2500, 2),
                                  test::Sine(2500, 0.003), test::Sine(50, 1)},
                       .channels = {{}, {}, {.unit = "g", .sensitivity = 1}}});
  const test::Client keeps_the_server;
  { test::RunningDialog<CEventsDetectionDlg> closed_before_its_first_signal; }
  test::RunningDialog<CEventsDetectionDlg> dialog;
  const auto shows = [&](const char* chart, double peak) {
    auto& shown = Control<glchart::CGlchartCtrl>(dialog, chart);
    return WaitFor([&] { return shown.Mathly() < -peak && shown.Mathdy() > 2 * peak && shown.Mathdy() < 3 * peak; });
  };
  EXPECT_TRUE(shows("x", 1000));
  dialog.Edit([](Settings& s) {
    s.components = kVectorComponents;
    s.ChooseChannel(1, 1);
  });
  EXPECT_TRUE(shows("y", 2000));
  dialog.Edit([](Settings& s) { s.ChooseChannel(0, 2); });
  EXPECT_TRUE(shows("x", 0.003));
  dialog.Edit([](Settings& s) { s.ChooseChannel(0, 3); });
  EXPECT_TRUE(shows("x", 39)) << "not the filter's start-up, which is twice that";
  const auto left_of_plot = [&](const char* name) {
    glchart::GraphBlock block;
    Control<glchart::CGlchartCtrl>(dialog, name).InWindPtr(block);
    return block.PlotLeft;
  };
  EXPECT_EQ(left_of_plot("x"), left_of_plot("detection"));
}

TEST(OnTheRig, AVectorTellsItsDirectionAndTheHostItsEvents) {
  const auto input = [](double peak) {
    return test::Sum({test::Sine(2500, peak / 10), test::Gated(test::Sine(2500, peak), 0.5, 0.04, 0.5)});
  };
  const test::Rig rig({.inputs = {input(1), input(1), input(std::numbers::sqrt2)}});
  test::HostedProgram program("eventtrigger");
  for (const auto& [code, value] :
       {std::pair{kComponents, 3}, {kChannelY, 1}, {kChannelZ, 2}, {kKeepLog, 1}, {kApply, 0}}) {
    program.SetParam(code, value);
  }
  ASSERT_TRUE(program.WaitForValue(3, 0, kComponentsInUse));
  EXPECT_TRUE(program.WaitForValue(1, 0, kEventState));
  EXPECT_TRUE(program.WaitForValue(0, 0, kEventState));

  QStringList rows;
  ASSERT_TRUE(WaitFor([&] {
    rows = platform::ReadTextLines(pathctl::ConfigPath("eventtrigger01.log")).value_or(QStringList());
    rows = rows.filter(QRegularExpression("Превышен|Максимальная"));
    return rows.filter("Максимальная").size() >= 2;
  }));
  for (const QString& row : rows.last(2)) {
    const double elevation = row.section('\t', 3, 3).toDouble();
    EXPECT_NEAR(std::abs(elevation), 45, 0.5);
    EXPECT_NEAR(row.section('\t', 2, 2).toDouble(), elevation > 0 ? 45 : 225, 0.5);
  }
}

}  // namespace
}  // namespace qelora::eventtrigger
