#include <gmock/gmock.h>

#include <QDir>
#include <QTest>
#include <ranges>
#include <thread>

#include "analysis/waveletview/main_dialog.h"
#include "analysis/waveletview/scalogram.h"
#include "dsp/statistics.h"
#include "formats/spectrogram_file.h"
#include "frame/result_file.h"
#include "platform/waiting.h"
#include "server/pathctl/pathctl.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/signals.h"

namespace qelora::waveletview {
namespace {

using namespace test;
using activex::CHeatplotCtrl;

QELORA_INSTRUMENT_SCENARIO(waveletview, .settings_file = "waveletview01.cfg", .block_size = 628, .copy_data_code = 2,
                           .family = frame::Family::kFrame, .probe = {604, 9});

bool WaitForRows(const CHeatplotCtrl& picture, int rows) {
  return WaitFor([&] { return !picture.Row(picture.Rows() - rows).empty(); });
}

TEST(Scalogram, KeepsItsFiltersHistoryFromBlockToBlock) {
  const std::vector<float> noise = GaussianNoise(640);
  const std::vector<float> whole = Scalogram(10, 5).Rows(noise);
  Scalogram in_pieces(10, 5);
  in_pieces.Rows(std::span(noise).first(320));
  EXPECT_THAT(in_pieces.Rows(std::span(noise).last(320)), testing::ElementsAreArray(std::span(whole).last(330)));
}

TEST(Waveletview, StaysOnItsChannelWhenASpanIsTypedJustAfterTheListHasShifted) {
  const Rig rig({.inputs = {Dc(0)}});
  Client client;
  std::optional<Publisher> first(std::in_place, "First", 1000);
  const Publisher chosen("Chosen", 1000), other("Other", 1000);
  RunningDialog<MainDialog> dialog;
  Choose(Control<QComboBox>(dialog, "channel"), client.WaitForChannel("Chosen"));
  first.reset();
  // Without the event loop, in which the program would hear of it.
  ASSERT_TRUE(platform::PollUntil([&] { return !client.FindChannelByName("First"); }, kPatience));
  dialog.CollectedSettings();  // As for the panel.
  Type(Control(dialog, "span"), "20");
  EXPECT_EQ(dialog.settings().channel, client.FindChannelByName("Chosen"));
}

TEST(Waveletview, SavesAToneAndALevelInTheirBands) {
  const Rig rig({.rate_hz = 10'000, .inputs = {Sine(1000, 1), Dc(1)}});
  RunningDialog<MainDialog> dialog;
  auto& picture = Control<CHeatplotCtrl>(dialog, "chart");
  EXPECT_EQ(QSize(picture.Columns(), picture.Rows()), QSize(129, 781));
  EXPECT_EQ(picture.XOfColumn(26), 25.5 * 39.0625) << "1000 Hz lies in the band from 25 to 26 widths";
  EXPECT_EQ(picture.XStart(), 39.0625 / 2) << "the zero at a row's beginning is out of sight";
  EXPECT_TRUE(picture.ReadoutText().startsWith("Частота 19.531 Гц"));
  EXPECT_EQ(TextOf(Control(dialog, "span")), "9.9968");

  EXPECT_TRUE(InModalDialog([&] { Click(Control(dialog, "save")); },
                            [](QWidget& box) { EXPECT_EQ(TextOf(box), frame::kNoResultToSaveText); }));
  ASSERT_TRUE(WaitForRows(picture, 120));
  EXPECT_GT(dialog.settings().colour_span, 1000) << "the first colours must not saturate";
  Click(Control(dialog, "save"));
  const QString path = pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult) + "waveletview.gru";
  EXPECT_THAT(PythonNumbers(R"(
import sys, numpy as np
data = open(sys.argv[1], "rb").read()
energy = (np.frombuffer(data[-4 * 129 * 100:], "<f4").reshape(100, 129) ** 2).sum(0)
print(energy[0], 100 * energy[26] / energy.sum()))",
                            {path}),
              testing::ElementsAre(0, testing::DoubleNear(52, 3)));

  Choose(Control<QComboBox>(dialog, "channel"), 1);
  ASSERT_TRUE(WaitForRows(picture, 20));
  Click(Control(dialog, "start_stop"));
  const auto saved = formats::ReadSpectrogram(ChooseFile([&] { Click(Control(dialog, "save")); }));
  ASSERT_TRUE(saved);
  EXPECT_NEAR(saved->cells.end()[1 - 129], 11'314, 5);
  EXPECT_EQ(saved->comments[4], "Уровень разложения - 7, количество частотных полос - 128");
  EXPECT_EQ(CountInJournal("Новый канал - " + dialog.port().Commentary(1)), 1);

  auto& colours = Control(dialog, "colours");
  QTest::mouseClick(&colours, Qt::LeftButton, {}, {colours.width() / 2, colours.height() * 9 / 10});
  EXPECT_GT(dialog.settings().colour_span, 11'300);
  EXPECT_NEAR(picture.LevelLow() / picture.LevelSpan(), -0.13333, 1e-4);

  Click(Control(dialog, "start_stop"));
  const QString all_results = QDir::cleanPath(path + "/../..");
  ASSERT_TRUE(QDir().rename(all_results, all_results + "_old"));
  WriteFile(all_results, "no folder");
  ASSERT_TRUE(WaitForRows(picture, 1));
  EXPECT_TRUE(InModalDialog([&] { Click(Control(dialog, "save")); }, [](QWidget&) {})) << "a failed save is told";
}

TEST(Waveletview, ItsColoursFitTheFirstSignalOfEachUnit) {
  const Rig rig({.inputs = {Sine(1000, 1), Sine(1000, 0.003)}, .channels = {{}, {.unit = "g", .sensitivity = 1}}});
  const Client keeps_the_server;
  { RunningDialog<MainDialog> closed_before_its_first_row; }
  RunningDialog<MainDialog> dialog;
  EXPECT_TRUE(WaitFor([&] { return dialog.settings().colour_span > 1000; }));
  Choose(Control<QComboBox>(dialog, "channel"), 1);
  EXPECT_TRUE(WaitFor([&] { return dialog.settings().colour_span < 1; }));
}

TEST(Waveletview, ItsColoursGoOnBeingFittedWithSettingsThatWereTakenMeanwhile) {
  const Rig rig({.inputs = {Sine(1000, 0.01)}});
  RunningDialog<MainDialog> dialog;
  Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  ASSERT_TRUE(WaitFor([&] { return dialog.settings().colour_span > 10; }));
  const QByteArray early = panel.RequestSettings().data;
  rig.Rewrite({.inputs = {Sine(1000, 1)}});
  ASSERT_TRUE(WaitFor([&] { return dialog.settings().colour_span > 1000; }));
  EXPECT_EQ(panel.SendSettings(early), 1);
  EXPECT_TRUE(WaitFor([&] { return dialog.settings().colour_span > 1000; }));
}

TEST(Waveletview, LosesNoRowWhileItsWindowIsHeldUp) {
  const Rig rig({.rate_hz = 50'000, .inputs = {Ramp()}});
  RunningDialog<MainDialog> dialog;
  Choose(Control<QComboBox>(dialog, "wavelet"), 0);
  Choose(Control<QComboBox>(dialog, "levels"), 0);
  auto& picture = Control<CHeatplotCtrl>(dialog, "chart");
  ASSERT_EQ(picture.Rows(), 1000);
  // With more room than the program gives it, the picture shows every seam between the blocks.
  picture.SetRows(40'000);
  ASSERT_TRUE(WaitForRows(picture, 1));
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  ASSERT_TRUE(WaitForRows(picture, 40'000));

  // The mean of a pair rises by two codes from row to row. The ramp starts anew at most thrice.
  const double step = 2 * dialog.port().MinLevel(0);
  int steps = 0, new_starts = 0;
  for (int row = 2; row < picture.Rows(); ++row) {
    const double rise = picture.Cell(1, row) - picture.Cell(1, row - 1);
    steps += std::abs(rise - step) < 0.01;
    new_starts += rise < -1000;
  }
  EXPECT_EQ(steps + new_starts, picture.Rows() - 2);
  EXPECT_LE(new_starts, 6);
}

TEST(Waveletview, AGapIsBlankInThePictureAndAChangedListLeavesItAlone) {
  const Rig rig({.inputs = {Dc(0)}});
  Publisher source("Source", 10'000);
  std::vector<float> second(10'000);
  source.Append(second);
  Client client;
  const int index = client.WaitForChannel("Source");
  RunningDialog<MainDialog> dialog;
  Choose(Control<QComboBox>(dialog, "channel"), index);

  second[5000] = 1;  // Two clicks, 1.4 s apart.
  source.Append(second);
  source.Skip(4000);
  source.Append(second);
  const auto& picture = Control<CHeatplotCtrl>(dialog, "chart");
  const auto gap_end = [&] {
    int row = picture.Rows() - 1;
    while (row >= 0 && !picture.Row(row).empty() && !std::isnan(picture.Cell(1, row))) --row;
    return row;
  };
  // Until the gap is there, this is the last row that was never written.
  ASSERT_TRUE(WaitFor([&] { return gap_end() < picture.Rows() - 60 && !picture.Row(gap_end()).empty(); }));
  const auto loudest = [&](int begin, int end) {
    const auto level = [&](int row) { return picture.Row(row).empty() ? 0 : dsp::Maximum(picture.Row(row)).value; };
    return std::ranges::max(std::views::iota(begin, end), {}, level);
  };
  const int second_click = loudest(gap_end() + 1, picture.Rows());
  const int first_click = loudest(gap_end() - 100, gap_end() - 31);
  EXPECT_NEAR((second_click - first_click) * picture.RowStep(), 1.4, 2 * picture.RowStep());

  const Publisher other("Other", 1000);
  ASSERT_TRUE(WaitFor([&] { return dialog.channels().Count() == index + 2; }));
  EXPECT_EQ(loudest(gap_end() + 1, picture.Rows()), second_click);
}

TEST(Waveletview, TheHostsColourSpanWaitsForACommandThatApplies) {
  const Rig rig({.rate_hz = 50'000, .inputs = {Dc(0), Sine(1000, 1)}});
  HostedProgram host("waveletview");
  Panel panel;
  ASSERT_TRUE(panel.Attach(host.ProcessId()));
  EXPECT_FLOAT_EQ(panel.Get<Settings>().span_s, 2.56f);

  for (const auto& [code, value] : {std::pair{1, 99}, {2, 99}, {3, -1}, {0, 7}, {4, 500}}) host.SetParam(code, value);
  ASSERT_TRUE(WaitFor([] { return CountInJournal("Завершение обработки нового набора параметров") == 4; }));
  const auto settings = panel.Get<Settings>();
  EXPECT_THAT((std::vector{settings.wavelet, settings.levels, settings.channel}), testing::ElementsAre(0, 13, 1));
  EXPECT_FLOAT_EQ(settings.span_s, 61 * 8192 / 50'000.0f);
  EXPECT_NE(settings.colour_span, 500);
  host.SetParam(17);
  EXPECT_TRUE(WaitFor([&] { return panel.Get<Settings>().colour_span == 500; }));
  Client client;
  client.WaitSeconds(1, 1);
  EXPECT_EQ(panel.Get<Settings>().colour_span, 500) << "no longer fitted to the signal";
}

}  // namespace
}  // namespace qelora::waveletview
