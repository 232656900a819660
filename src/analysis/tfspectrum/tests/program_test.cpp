#include <gmock/gmock.h>

#include <QTest>
#include <memory>

#include "analysis/tfspectrum/main_dialog.h"
#include "dsp/statistics.h"
#include "support/client/client.h"
#include "support/devices/devices.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/process.h"
#include "support/remote/remote_window.h"
#include "support/rig.h"
#include "support/signals.h"

namespace qelora::tfspectrum {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(tfspectrum, .settings_file = "Keenspec01.cfg", .block_size = 696, .copy_data_code = 3,
                           .family = frame::Family::kFrame, .probe = {604, 33});

TEST(Tfspectrum, WaitsForStartAndThenForItsFirstRow) {
  const Rig rig({.inputs = {Sine(202.5, 1)}});
  Client client;
  RunningDialog<MainDialog> dialog;
  auto& picture = Control<activex::CHeatplotCtrl>(dialog, "picture");
  EXPECT_FALSE(Control(dialog, "stop").isEnabled());

  const double start_s = client.WaitSeconds(0, 0.2);
  Click(Control(dialog, "start"));
  EXPECT_EQ(dialog.windowTitle(),
            "Спектр со сверхразрешением \"Распределение Wigner-Ville\" - " + client.Commentary(0));
  EXPECT_EQ(TextOf(Control(dialog, "countdown")), "Ин = 6, с");
  EXPECT_TRUE(Control(dialog, "waiting").isVisible());
  Click(Control(dialog, "show_trace"));
  Click(Control(dialog, "show_resonances"));
  EXPECT_TRUE(WaitFor([&] { return Control(dialog, "resonance").isVisible() && dialog.height() == 772; }));

  ASSERT_TRUE(WaitFor([&] { return picture.isVisible(); }));
  EXPECT_GE(client.CurrentTime(0) - start_s, 6.4);
  EXPECT_EQ(QSize(picture.Columns(), picture.Rows()), QSize(192, 625));
  const dsp::Extremum peak = dsp::Maximum(picture.Row(624));
  EXPECT_NEAR(peak.value, 707, 7);
  EXPECT_EQ(picture.XOfColumn(static_cast<int>(peak.index)), 202.5);

  const Publisher newcomer("Другой", 100);
  client.WaitForChannel("Другой");
  client.WaitSeconds(0, 0.3);
  EXPECT_TRUE(picture.isVisible()) << "another program's channel does not start the run anew";

  Type(Control(dialog, "trace_interval"), "0,5");
  Click(Control(dialog, "trace_apply"));
  EXPECT_TRUE(WaitFor([&] { return Control<glchart::CGlchartCtrl>(dialog, "trace").Size() == 20; }));
  Click(Control(dialog, "show_trace"));
  EXPECT_TRUE(WaitFor([&] { return dialog.height() == 592; }));

  EXPECT_GT(picture.LevelSpan(), 600);
  dialog.Edit([](Settings& s) { s.centre_hz = 2000; });
  ASSERT_TRUE(WaitFor([&] { return picture.isVisible(); }));
  EXPECT_LT(picture.LevelSpan(), 100) << "the colours follow to a quiet band";
}

TEST(Tfspectrum, KeepsItsSettingsForTheModulesThatComeAfterTheSlowDemonstration) {
  const Rig rig(std::vector<RigModule>{});
  const Client keeps_the_server;
  std::optional<RunningDialog<MainDialog>> dialog(std::in_place);
  dialog.reset();
  dialog.emplace();
  EXPECT_LT(dialog->settings().centre_hz, Settings().centre_hz);
  rig.Rewrite({.inputs = {Dc(0)}, .channels = {{"Late"}}});
  EXPECT_TRUE(WaitFor([&] { return dialog->channels()[dialog->settings().channel].name == "Late"; }));
  EXPECT_EQ(dialog->settings().centre_hz, Settings().centre_hz);
}

TEST(Tfspectrum, ItsColoursFollowToAnotherSensitivity) {
  const Rig rig({.inputs = {Sine(202.5, 1)}});
  RunningDialog<MainDialog> dialog;
  Click(Control(dialog, "start"));
  const auto& picture = Control<activex::CHeatplotCtrl>(dialog, "picture");
  ASSERT_TRUE(WaitFor([&] { return picture.isVisible(); }));
  EXPECT_GT(picture.LevelSpan(), 600);
  SaveSensors(1, "V", 1);
  EXPECT_TRUE(WaitFor([&] { return picture.LevelSpan() < 2; }));
}

TEST(Tfspectrum, GoesOnWithAChannelThatMovesInTheList) {
  const Rig rig({.inputs = {Dc(0)}});
  Client client;
  auto first = std::make_unique<Publisher>("First", 1000);
  const Publisher chosen("Chosen", 1000), last("Last", 1000);
  client.WaitForChannel("Last");
  const int index = client.WaitForChannel("Chosen");
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(InModalDialog([&] { Click(Control(dialog, "parameters")); },
                            [&](QWidget& parameters) {
                              Choose(Control<QComboBox>(parameters, "channel"), index);
                              Click(Control(parameters, "apply"));
                            }));
  Click(Control(dialog, "start"));
  first.reset();
  EXPECT_TRUE(WaitFor([&] { return dialog.settings().channel == index - 1; }));
  EXPECT_TRUE(dialog.windowTitle().endsWith("Chosen"));

  Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  EXPECT_TRUE(panel.Edit<Settings>([](Settings& s) {
    s.channel = 300;
    s.channel_id = 0;
  }));
  EXPECT_TRUE(dialog.windowTitle().endsWith("Last")) << "a panel that knows only the index";
}

TEST(Tfspectrum, TheTimeOfAGapAndOfTheNewWindowIsBlank) {
  const Rig rig({.inputs = {Dc(0)}});
  Publisher source("Source", 1000);
  const std::vector<float> eight_seconds = SineBlock(8000, 0.2, 1);
  source.Append(eight_seconds);
  Client client;
  const int index = client.WaitForChannel("Source");
  RunningDialog<MainDialog> dialog;
  dialog.Edit([&](Settings& s) { s.channel = index; });
  Click(Control(dialog, "start"));
  source.Append(eight_seconds);
  const auto& picture = Control<activex::CHeatplotCtrl>(dialog, "picture");
  ASSERT_TRUE(WaitFor([&] { return picture.isVisible(); }));
  source.Skip(400);
  source.Append(std::span(eight_seconds).first(200));
  EXPECT_TRUE(WaitForText(Control(dialog, "countdown"), "Ин = 6, с"));
  source.Append(eight_seconds);

  const auto blank_s = [&] {
    int rows = 0;
    for (int row = 0; row < picture.Rows(); ++row) {
      rows += !picture.Row(row).empty() && std::isnan(picture.Cell(0, row));
    }
    return rows * picture.RowStep();
  };
  ASSERT_TRUE(WaitFor([&] { return blank_s() > 0; }));
  EXPECT_NEAR(blank_s(), 7.1, 0.4) << "0.4 s and the window of 6.4 s, and what is left of the blocks of 0.2 s";
  EXPECT_FLOAT_EQ(dsp::Maximum(ResonanceAverage(picture)).value, 1);
}

TEST(Tfspectrum, HoldsNoPlaybackUpBeforeItsStart) {
  const Rig rig({.inputs = {Sine(202.5, 1)}});
  RunningDialog<MainDialog> dialog;
  LaggingRecord record(dialog.port());
  ASSERT_TRUE(WaitFor([&] { return dialog.channels()[0].name == "Tone1"; }));
  EXPECT_TRUE(record.PlayToEnd());
}

/// The newest row, once a run with these settings has one.
std::vector<float> RowOfRun(const std::function<void(Settings&)>& choose) {
  RunningDialog<MainDialog> dialog;
  dialog.Edit(choose);
  Click(Control(dialog, "start"));
  auto& colours = Control<colorbar::CColorbarCtrl>(dialog, "colours");
  colours.SetMathdy(50);
  emit colours.MouseWheel();
  auto& picture = Control<activex::CHeatplotCtrl>(dialog, "picture");
  if (!WaitFor([&] { return picture.isVisible(); })) return {};
  EXPECT_EQ(picture.LevelSpan(), 50) << "as chosen before the first row";
  const std::span<const float> row = picture.Row(picture.Rows() - 1);
  return {row.begin(), row.end()};
}

TEST(Tfspectrum, SaysThatABandIsTooWideForItsResolution) {
  const Rig rig({.inputs = {Dc(0)}});
  RunningDialog<MainDialog> dialog;
  dialog.Edit([](Settings& s) { s.centre_hz = 2000, s.band_hz = 100, s.resolution = 6; });
  Click(Control(dialog, "start"));
  EXPECT_TRUE(Control(dialog, "no_rows").isVisible());
  EXPECT_EQ(TextOf(Control(dialog, "countdown")), "");
}

TEST(Tfspectrum, RunsTheChosenTransform) {
  const Rig rig({.inputs = {Sine(202.5, 1)}});
  const std::vector<float> row = RowOfRun([](Settings& s) { s.Choose(Transform::kReducedInterference); });
  ASSERT_EQ(row.size(), 192);
  EXPECT_NEAR(row[127], 707, 7);
}

TEST(Tfspectrum, ABasebandStepOfNoWholeSamplesGivesOneCleanLine) {
  const Rig rig({.inputs = {Sine(8003.75, 1)}});
  std::vector<float> row = RowOfRun([](Settings& s) {
    s.Choose(Transform::kPseudoWignerVille);
    s.centre_hz = 8000;
    s.band_hz = 30;
  });
  ASSERT_EQ(row.size(), 768);
  const dsp::Extremum peak = dsp::Maximum(row);
  ASSERT_EQ(peak.index, 447);
  std::fill_n(row.begin() + 447 - 60, 121, 0);
  EXPECT_LT(dsp::Maximum(row).value, 0.04 * peak.value);
}

TEST(Tfspectrum, TheDialogLimitsWhatIsTyped) {
  const Rig rig({.rate_hz = 10'000, .inputs = {Dc(0)}});
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(InModalDialog([&] { Click(Control(dialog, "parameters")); },
                            [](QWidget& parameters) {
                              const auto typed = [&](const char* name, const char* text) {
                                auto& edit = Control<QLineEdit>(parameters, name);
                                edit.selectAll();
                                QTest::keyClicks(&edit, text);
                                emit edit.editingFinished();
                                return edit.text();
                              };
                              EXPECT_EQ(typed("centre", "5000"), "4000.000");
                              EXPECT_EQ(typed("band", "500"), "200.000");
                              EXPECT_EQ(typed("band", "1,5"), "1.500");
                              EXPECT_EQ(typed("history", "0"), "1.000");
                              EXPECT_EQ(TextOf(Control(parameters, "resolution")), "0.093750");
                              Choose(Control<QComboBox>(parameters, "transform"), 2);
                              Click(Control(parameters, "apply"));
                            }));
  EXPECT_EQ(dialog.settings().band_hz, 1.5);
  EXPECT_EQ(dialog.settings().history_s, 1);
  EXPECT_EQ(dialog.settings().ChosenTransform(), Transform::kReducedInterference);
  EXPECT_TRUE(Control(dialog, "start").isEnabled()) << "only a run that is going on starts anew";
}

TEST(Tfspectrum, PassingASlowChannelInTheListLeavesTheBandAsItWas) {
  const Rig rig({.inputs = {Dc(0)}});
  Client client;
  const Publisher slow("Slow", 100);
  const int index = client.WaitForChannel("Slow");
  RunningDialog<MainDialog> dialog;
  dialog.Edit([](Settings& s) { s.centre_hz = 2000, s.band_hz = 50; });
  ASSERT_TRUE(InModalDialog([&] { Click(Control(dialog, "parameters")); },
                            [&](QWidget& parameters) {
                              auto& channel = Control<QComboBox>(parameters, "channel");
                              Choose(channel, index);
                              EXPECT_EQ(TextOf(Control(parameters, "centre")), "40.000");
                              Choose(channel, 0);
                              EXPECT_EQ(TextOf(Control(parameters, "centre")), "2000.000");
                              Click(Control(parameters, "apply"));
                            }));
  EXPECT_EQ(dialog.settings().centre_hz, 2000);
  EXPECT_EQ(dialog.settings().band_hz, 50);
}

TEST(Tfspectrum, GivesItsHostTheTraceAndTheResonances) {
  const Rig rig({.inputs = {Sine(202.5, 1)}});
  const RemoteWindow::Reach reach;
  HostedProgram host("tfspectrum");
  host.ShowUnit(true);
  Panel panel;
  ASSERT_TRUE(panel.Attach(host.ProcessId()));
  ASSERT_TRUE(panel.Edit<Settings>([](Settings& settings) { settings.heterodyne_window = true; }));
  EXPECT_TRUE(panel.WaitForMessage(frame::WM_PANEL_WINDOW));
  RemoteWindow window(host.ProcessId());
  window.Press("show_trace");
  window.Press("show_resonances");

  ASSERT_TRUE(host.WaitForValue(1, 1e-6, 2, 127));
  std::vector<float> re, im;
  for (int traces = 0; traces < 20 && re.size() < 40; ++traces) {
    re = host.NextResult(0);
    im = host.NextResult(1);
  }
  ASSERT_EQ(re.size(), 40);
  for (std::size_t i = 0; i < re.size(); ++i) EXPECT_NEAR(std::hypot(re[i], im.at(i)), 912, 6);
}

}  // namespace
}  // namespace qelora::tfspectrum
