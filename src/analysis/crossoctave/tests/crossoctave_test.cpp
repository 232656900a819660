#include <QCheckBox>
#include <QFile>
#include <QMessageBox>
#include <QTemporaryDir>
#include <QTimer>
#include <cmath>
#include <numbers>

#include "activex/spectrogram/spectrogram_view.h"
#include "analysis/common/readout_texts.h"
#include "analysis/common/tests/view_value.h"
#include "analysis/crossoctave/main_dialog.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "platform/registry.h"
#include "server/pathctl/pathctl.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/devices/devices.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::crossoctave {
namespace {

using analysis::BandFraction;
using analysis::WindowKind;
using namespace test;

QELORA_INSTRUMENT_SCENARIO(crossoctave, .settings_file = "crossoctave01.cfg", .block_size = 55'656, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {336, 2});

constexpr int kThirds = 51;
constexpr int kToneBand = 40;
constexpr double kPeakOfOneMillivolt = 0.001 * std::numbers::sqrt2;

// The tones in decibels over 0.001: the modulus, and the real and imaginary parts.
constexpr double kModulusDb = 56.99, kRealDb = 56.365, kImaginaryDb = 53.98;

/// Channel 0 is a tone of RMS 1 mV, channel 1 half of it and 30° behind. Channels 2 and 3 are independent noises.
RigModule Signals(double second_degrees = -30) {
  return {.bits = 32,
          .inputs = {Sine(1000, kPeakOfOneMillivolt), Sine(1000, kPeakOfOneMillivolt / 2, second_degrees),
                     Noise(0.01, 1), Noise(0.01, 2)},
          .more_keys = R"("range": 0.1)"};
}

class Crossoctave : public testing::Test {
 protected:
  Rig rig_{Signals()};
};

/// The program on the pair of tones, with its cursor on their band.
class Analyser : public RunningDialog<CcrossoctaveDlg> {
 public:
  explicit Analyser(double averaging_s = 0.2) {
    Edit([&](Settings& s) {
      s.channels = {0, 1};
      s.averaging_s = averaging_s;
    });
    Chart().SetPx(kToneBand);
  }

  glchart::CGlchartCtrl& Chart() { return Control<glchart::CGlchartCtrl>(*this, "chart"); }
  QString Pair() { return channels()[0].name + "-" + channels()[1].name; }

  void ChangeParameters(const std::function<void(QWidget&)>& change) {
    ASSERT_TRUE(InModalDialog([this] { Click(Control(*this, "parameters")); },
                              [&](QWidget& dialog) {
                                change(dialog);
                                Click(Control(dialog, "apply"));
                              }));
  }

  bool WaitForReadout(const QString& caption, double expected, double tolerance) {
    return WaitFor(
        [&] { return std::abs(TextOf(Control(*this, caption)).section('=', 1).toDouble() - expected) < tolerance; });
  }
};

double ToneValue(QWidget& view) {
  return analysis::NewestValue(view, kToneBand, 1000);
}

TEST_F(Crossoctave, ReadsATonePairAtTheCursorAndSavesIt) {
  Analyser analyser;
  EXPECT_EQ(analyser.windowTitle(), "Взаимный долеоктавный спектр (1/3) - " + analyser.Pair());
  for (const auto& [caption, value] : {std::pair{"A1", 1.0},
                                       {"A2", 0.25},
                                       {"R", 0.433},
                                       {"I", 0.25},
                                       {"Hr", 0.433},
                                       {"Hi", 0.25},
                                       {"Hm", 0.5},
                                       {"Km", 0.25}}) {
    ASSERT_TRUE(analyser.WaitForReadout(caption, value, 5e-4)) << TextOf(Control(analyser, caption)).toStdString();
  }
  for (const QString text : {"F=  30.00", "Kg=1.0000"}) {
    ASSERT_TRUE(WaitForText(Control(analyser, text.section('=', 0, 0)), text));
  }
  EXPECT_NEAR(ToneValue(analyser.Chart()), kModulusDb, 0.01);

  analyser.ChangeParameters([](QWidget& dialog) {
    Control<QLineEdit>(dialog, "comment").setText("100%d");
    Choose(Control<QComboBox>(dialog, "y_scale"), 0);
  });
  EXPECT_TRUE(analysis::ReadoutOf(analyser.Chart()).contains("Уровень(СКЗ) 0.707"));
  const QString path = ChooseFile([&] { Click(Control(analyser, "record")); });
  EXPECT_TRUE(path.contains("/crossoctave_") && path.endsWith(".dtu")) << path.toStdString();
  const QStringList lines = platform::ReadTextLines(path).value();
  ASSERT_EQ(lines.size(), 8 + kThirds);
  EXPECT_EQ(lines.mid(0, 4), (QStringList{"Долеоктавный взаимный - 1/3 - октавный спектр",
                                          analyser.channels()[0].name + "  " + analyser.channels()[1].name, "100%d",
                                          "Частотный диапазон - от 0.10Гц до 10000.00Гц"}));
  EXPECT_EQ(lines[7], "Гц\t(mV*mV)^0.5\tmV*mV\tmV*mV\tград\tmV^2\tmV^2");
  const std::vector<double> row = platform::LeadingNumbers(lines[8 + kToneBand]);
  const std::vector<double> expected{1000, std::sqrt(0.5), 0.433, 0.25, 30, 1, 0.25, 1, 0.5, 0.433, 0.25, 0.25};
  ASSERT_EQ(row.size(), expected.size());
  for (std::size_t i = 0; i < row.size(); ++i) EXPECT_NEAR(row[i] / expected[i], 1, 1e-3) << "column " << i;
}

TEST_F(Crossoctave, LevelsAreOverBothReferencesWhicheverChannelIsTheFirst) {
  constexpr float kRateHz = 2500;  // The bands' labels are then a tenth of the usual ones.
  const auto tone = [](std::int64_t n) {
    return static_cast<float>(std::numbers::sqrt2 * std::sin(2 * std::numbers::pi / 25 * static_cast<double>(n % 25)));
  };
  LivePublisher voltage("voltage", kRateHz, tone), acceleration("acceleration", kRateHz, tone);
  voltage.VrtChnInfo(0, "voltage", "mV", kRateHz, 10'000, 1e-3f, 1e-3f);
  acceleration.VrtChnInfo(0, "acceleration", "g", kRateHz, 10, 1e-4f, 3e-5f);
  Analyser analyser;
  ASSERT_TRUE(WaitFor([&] { return analyser.channels().Names().contains("acceleration"); }));
  const QStringList names = analyser.channels().Names();
  const auto pair = [&](const QString& first, const QString& second) {
    return std::array{static_cast<int>(names.indexOf(first)), static_cast<int>(names.indexOf(second))};
  };
  for (const std::array channels : {pair("voltage", "acceleration"), pair("acceleration", "voltage")}) {
    analyser.Edit([&](Settings& s) { s.channels = channels; });
    const auto level = [&] { return analysis::NewestValue(analyser.Chart(), kToneBand, 100); };
    EXPECT_TRUE(WaitFor([&] { return std::abs(level() - 75.23) < 0.01; }))
        << level();  // 1 mV·g over 0.001 mV·0.00003 g
    EXPECT_NEAR(analyser.Chart().Mathly(), 5.23 - 20, 0.01) << "20 dB below the smallest steps";
    EXPECT_NEAR(analyser.Chart().Mathly() + analyser.Chart().Mathdy(), 125.23, 0.01) << "the full scales";
  }
}

TEST_F(Crossoctave, TheLevelsInViewFollowTheIntegration) {
  Analyser analyser;
  const double usual_top = analyser.Chart().Mathly() + analyser.Chart().Mathdy();
  const double level = kModulusDb - 40 * std::log10(2000 * std::numbers::pi);
  analyser.Edit([](Settings& s) { s.integration = analysis::Integration::kDoubleIntegral; });
  EXPECT_TRUE(WaitFor([&] { return std::abs(ToneValue(analyser.Chart()) - level) < 0.01; }));
  EXPECT_LT(analyser.Chart().Mathly(), level);
  EXPECT_NEAR(analyser.Chart().Mathly() + analyser.Chart().Mathdy(), level, 0.2 * analyser.Chart().Mathdy());
  analyser.Edit([](Settings& s) { s.integration = analysis::Integration::kNone; });
  EXPECT_EQ(analyser.Chart().Mathly() + analyser.Chart().Mathdy(), usual_top);
}

TEST_F(Crossoctave, AFourSecondAverageReadsTheSamePower) {
  Analyser analyser;
  ASSERT_TRUE(WaitFor([&] { return analyser.port().CurrentTime(0) > 1; }));  // The tones' onset is then left out.
  analyser.Edit([](Settings& s) {
    s.channels = {0, 0};
    s.averaging_s = 4;
  });
  ASSERT_EQ(TextOf(Control(analyser, "A1")), "A1=0");
  EXPECT_TRUE(analyser.WaitForReadout("A1", 1, 5e-4));
}

TEST_F(Crossoctave, IndependentNoisesAreNotCoherent) {
  constexpr int kWideBand = 49;  // 8000 Hz: thousands of independent windows in the average
  Analyser analyser(2);
  analyser.Edit([](Settings& s) { s.channels = {2, 3}; });
  ASSERT_TRUE(WaitFor([&] { return analyser.spectrum()[kWideBand].s11 > 0; }));
  EXPECT_LT(analyser.spectrum()[kWideBand].Coherence(), 0.1);
}

TEST_F(Crossoctave, StopHoldsTheResultAndStartResumesAtThePresent) {
  Analyser analyser(0.1);
  ASSERT_TRUE(analyser.WaitForReadout("R", 0.433, 5e-4));
  Click(Control(analyser, "stop"));
  analyser.Edit([](Settings& s) { s.open.graphs[0] = 1; });
  QWidget& real_part = Control(*analyser.windows().Find(WindowKind::kRealGraph), "view");
  EXPECT_NEAR(ToneValue(real_part), kRealDb, 0.02);
  analyser.Edit([](Settings& s) { s.y_scale = analysis::YScale::kLinear; });
  EXPECT_NEAR(ToneValue(real_part), 0.001 * std::pow(10, kRealDb / 20), 0.002);

  analyser.Edit([](Settings& s) {
    s.y_scale = analysis::YScale::kDecibel;
    s.channels = {1, 0};
  });
  rig_.Rewrite(Signals(-90));
  const double later_s = analyser.port().CurrentTime(0) + 2;
  ASSERT_TRUE(WaitFor([&] { return analyser.port().CurrentTime(0) > later_s; }));
  EXPECT_EQ(TextOf(Control(analyser, "A1")), "A1=0");
  EXPECT_TRUE(InModalDialog([&] { Click(Control(analyser, "record")); },
                            [](QWidget& box) { EXPECT_EQ(TextOf(box), analysis::kNothingToSaveText); }));

  analyser.Edit([](Settings& s) { s.open.spectrograms[1] = 1; });
  Click(Control(analyser, "start"));
  EXPECT_FALSE(Control<QPushButton>(analyser, "stop").isChecked());
  ASSERT_TRUE(WaitForText(Control(analyser, "F"), "F= -90.00"));
  // No row is from before the phase changed: at 90° there is no real part.
  const auto& history =
      Control<activex::SpectrogramView>(*analyser.windows().Find(WindowKind::kRealSpectrogram), "view");
  for (int row = 0; row < history.Rows(); ++row) EXPECT_FALSE(history.Cell(kToneBand, row) > kRealDb - 10) << row;
}

TEST_F(Crossoctave, PlaybackStartsTheAnalysisAndASeekShowsTheBandsBeforeItsTarget) {
  Analyser analyser;
  LaggingRecord record(analyser.port());
  ASSERT_TRUE(WaitFor([&] { return analyser.windowTitle().endsWith("Tone1-Tone2"); }));
  Click(Control(analyser, "stop"));

  ASSERT_TRUE(record.PlayToEnd());
  EXPECT_TRUE(WaitForText(Control(analyser, "F"), "F=  90.00"));
  record.Seek(1.5);
  EXPECT_TRUE(WaitForText(Control(analyser, "F"), "F=  30.00"));
}

TEST_F(Crossoctave, AllTwelveWindowsFillAndASpectrogramHoldsTheBands) {
  Analyser analyser;
  analyser.ChangeParameters([](QWidget& dialog) {
    for (QCheckBox* box : dialog.findChildren<QCheckBox*>()) Click(*box);
  });
  const QString real = "Действительная часть", imaginary = "Мнимая часть", coherence = "Коэффициент когерентности";
  const std::pair<QString, double> graphs[] = {
      {real, kRealDb}, {imaginary, kImaginaryDb}, {"Фаза", 30}, {coherence, 1}};
  const std::pair<QString, double> histories[] = {
      {"Модуль взаимного спектра", kModulusDb}, graphs[0], graphs[1], graphs[3]};
  for (int i = 0; i < 12; ++i) {
    const auto& expected = i < 4 ? graphs[i] : histories[i % 4];
    const QWidget* window = analyser.windows().Find(WindowKind{i + 1});
    ASSERT_TRUE(window && window->isVisible()) << i;
    EXPECT_EQ(window->windowTitle(),
              "Взаимный долеоктавный спектр (1/3) - " + expected.first + " - " + analyser.Pair());
    ASSERT_TRUE(WaitFor([&] { return std::abs(ToneValue(Control(*window, "view")) - expected.second) < 0.01; })) << i;
  }

  Click(Control(*analyser.windows().Find(WindowKind::kPhaseGraph), "exit"));
  EXPECT_EQ(analyser.CollectedSettings().open.graphs, (std::array{1, 1, 0, 1}));

  QString refusal;
  EXPECT_TRUE(InModalDialog(
      [&] {
        analyser.Edit([](Settings& s) {
          s.fraction = BandFraction::kOctave;
          s.averaging_s = 5;
        });
        EXPECT_TRUE(WaitFor([&] { return !refusal.isEmpty(); }));
      },
      [&](QWidget& box) { refusal = dynamic_cast<QMessageBox&>(box).text(); }));
  EXPECT_EQ(refusal, "Нельзя менять вид анализа при включенной спектрограмме!");
  EXPECT_EQ(analyser.settings().fraction, BandFraction::kThird);
  EXPECT_EQ(analyser.settings().averaging_s, 5);
}

TEST_F(Crossoctave, AnotherChannelOfTheSameNameBeginsANewHistory) {
  const auto signal = [](std::int64_t n) { return n % 10 < 5 ? 1.0f : -1.0f; };
  const LivePublisher source("source", 1000, signal), twin("source", 1000, signal);
  Analyser analyser;
  ASSERT_TRUE(WaitFor([&] { return analyser.channels().Count() == 6; }));
  analyser.Edit([](Settings& s) {
    s.channels.fill(5);
    s.open.spectrograms[0] = 1;
  });
  const auto& rows = Control<activex::SpectrogramView>(*analyser.windows().Find(WindowKind::kSpectrogram), "view");
  ASSERT_TRUE(WaitFor([&] { return !rows.Row(rows.Rows() - 1).empty(); }));
  analyser.Edit([](Settings& s) { s.channels.fill(4); });
  EXPECT_TRUE(rows.Row(rows.Rows() - 1).empty());
}

TEST_F(Crossoctave, TheCursorStaysOnABandAndTheSettingsFileReopensNoWindow) {
  const Client keeps_the_server;
  {
    Analyser first;
    first.Edit([](Settings& s) { s.fraction = BandFraction::kTwentyFourth; });
    first.Chart().SetPx(399);
    first.Edit([](Settings& s) {
      s.fraction = BandFraction::kOctave;
      s.open.graphs[2] = 1;
    });
    EXPECT_TRUE(WaitFor([&] { return first.Chart().Px() == 16; })) << first.Chart().Px();
    first.Chart().SetMathdy(33);
  }
  RunningDialog<CcrossoctaveDlg> second;
  EXPECT_EQ(second.settings().channels, (std::array{0, 1}));
  EXPECT_FALSE(second.windows().IsOpen(WindowKind::kPhaseGraph));
  EXPECT_EQ(Control<glchart::CGlchartCtrl>(second, "chart").Mathdy(), 33);
}

TEST_F(Crossoctave, AMissingFilterFileIsReportedAndComputedBandsStillWork) {
  Analyser analyser;
  const QTemporaryDir empty;
  platform::RegistryKey(platform::Hive::kLocalMachine).Write(pathctl::kInstallLocation, empty.path() + '/');
  QString report;
  EXPECT_TRUE(InModalDialog(
      [&] {
        analyser.Edit([](Settings& s) { s.fraction = BandFraction::kOctave; });
        EXPECT_TRUE(WaitFor([&] { return !report.isEmpty(); }));
      },
      [&](QWidget& box) { report = dynamic_cast<QMessageBox&>(box).text(); }));
  EXPECT_TRUE(report.contains(empty.path()));

  analyser.Edit([](Settings& s) { s.fraction = BandFraction::kTwelfth; });
  analyser.Chart().SetPx(160);
  EXPECT_TRUE(analyser.WaitForReadout("F", 30, 0.02));
}

TEST_F(Crossoctave, SaysWhenOneChannelIsOverwrittenBeforeTheOtherComes) {
  Client client;
  Analyser analyser;
  // The fast channel's ring of 0.45 s still has the newest sample of the slow one's time, but no block of 0.1 s.
  Publisher fast("Fast", 550'000), slow("Slow", 550'000);
  const std::vector<float> step(55'000);
  for (int i = 0; i < 4; ++i) fast.Append(step);
  QTimer feeding;
  feeding.callOnTimeout([&] {
    fast.Append(step);
    slow.Append(step);
  });
  feeding.start(100);
  const std::array pair{client.WaitForChannel("Fast"), client.WaitForChannel("Slow")};
  EXPECT_TRUE(InModalDialog([&] { analyser.Edit([&](Settings& s) { s.channels = pair; }); },
                            [](QWidget& box) { EXPECT_TRUE(TextOf(box).contains("нельзя обработать вместе")); }));
}

TEST_F(Crossoctave, AUnitHostSetsParametersAndGetsBandsAndFiles) {
  HostedProgram program("crossoctave");
  program.SetParam(0, -2);
  program.SetParam(1, 1.9);
  program.SetParam(2, 0);
  program.SetParam(4);
  EXPECT_EQ(program.NextResult(), std::vector<float>{kThirds});

  const double columns[] = {1000, kModulusDb, kRealDb, kImaginaryDb, 30, 1};
  for (int code = 6; code <= 9; ++code) {
    program.SetParam(code);
    EXPECT_TRUE(program.WaitForValue(columns[code - 6], 0.01, 0, kToneBand)) << code;
  }
  for (int graph = 13; graph <= 16; ++graph) program.SetParam(graph, 1);
  program.SetParam(5);
  for (int column = 0; column < std::ssize(columns); ++column) {
    EXPECT_TRUE(program.WaitForValue(columns[column], 0.01, 0, column * kThirds + kToneBand)) << column;
  }

  constexpr int kToneOctave = 13;
  program.SetParam(11, -1);
  program.SetParam(12, 0);
  program.SetParam(7);
  EXPECT_TRUE(program.WaitForValue(std::sqrt(0.5), 0.001, 0, kToneOctave));

  const QTemporaryDir folder;
  const QString path = folder.filePath("result.dtu");
  program.SetText(17, "/no/such/folder/result.dtu");
  program.SetText(17, path);
  ASSERT_TRUE(WaitFor([&] { return QFile::exists(path); }));
  const QStringList lines = platform::ReadTextLines(path).value();
  ASSERT_EQ(lines.size(), 8 + 17);
  EXPECT_EQ(lines[0], "Долеоктавный взаимный - октавный спектр");
  EXPECT_NEAR(platform::LeadingNumbers(lines[8 + kToneOctave]).at(4), 30, 0.01);
  EXPECT_EQ(CountInJournal("/no/such/folder/result.dtu"), 1);
}

TEST(CrossoctaveRates, AChannelOfAnotherRateIsComparedAtTheMomentsOfTheFirst) {
  RigModule slower{.serial = 7, .rate_hz = 10'000, .inputs = {Sine(100, 1, -30)}};
  RigModule faster{.serial = 8, .rate_hz = 250'000, .inputs = {Sine(100, 1, -30)}};
  const RigModule first{.inputs = {Sine(100, 1)}};
  const Rig rig({first, slower, faster});
  for (const RigModule& module : {first, slower, faster}) ShareStartSignal(module);
  Analyser analyser;
  analyser.Chart().SetPx(kToneBand - 10);
  // The decade from which the first channel is read has 99.48 % of the tone, and so has that of the faster one.
  for (const auto& [second, ratio] : {std::pair(1, 1.0052), std::pair(2, 1.0)}) {
    analyser.Edit([&, second = second](Settings& s) { s.channels = {0, second}; });
    EXPECT_TRUE(analyser.WaitForReadout("F", 30, 0.1)) << TextOf(Control(analyser, "F")).toStdString();
    EXPECT_TRUE(analyser.WaitForReadout("Hm", ratio, 0.001)) << TextOf(Control(analyser, "Hm")).toStdString();
  }

  // A band is as late as its own decade, where all waited for the slowest one, by five seconds.
  analyser.Edit([](Settings& s) { s.channels = {0, 1}; });
  ASSERT_TRUE(analyser.WaitForReadout("A2", 0.5e6, 5000));
  slower.inputs = {Sine(100, 0.5, -30)};
  rig.Rewrite({first, slower, faster});
  const double changed_s = analyser.port().CurrentTime(0);
  EXPECT_TRUE(analyser.WaitForReadout("A2", 0.125e6, 5000));
  EXPECT_LT(analyser.port().CurrentTime(0), changed_s + 2);

  // The longest filters reach further back than the slower channel's rings.
  analyser.Edit([](Settings& s) {
    s.channels = {0, 1};
    s.fraction = BandFraction::kTwentyFourth;
  });
  analyser.Chart().SetPx(241);
  EXPECT_TRUE(analyser.WaitForReadout("F", 30, 0.1)) << TextOf(Control(analyser, "F")).toStdString();
}

TEST(CrossoctaveRates, OnlyTheLowestBandsAreBlankWhereTheSecondChannelIsFarFaster) {
  const QString tone = Sine(100, kPeakOfOneMillivolt), low_tone = Sine(10, kPeakOfOneMillivolt);
  const Rig rig({RigModule{.serial = 7, .rate_hz = 100, .bits = 32, .inputs = {low_tone}},
                 RigModule{.serial = 8, .rate_hz = 1000, .bits = 32, .inputs = {tone}},
                 RigModule{.serial = 9, .rate_hz = 250'000, .bits = 32, .inputs = {Sum({tone, low_tone})}}});
  Analyser analyser;
  constexpr int kBand = 44;
  for (const int first : {0, 1}) {
    const double start_s = analyser.port().CurrentTime(2);
    analyser.Edit([&](Settings& s) { s.channels = {first, 2}; });
    EXPECT_TRUE(WaitFor([&] { return std::abs(analyser.spectrum()[kBand].s22 - 1) < 0.05; }));
    EXPECT_TRUE(std::isnan(analyser.spectrum()[0].s22));
    EXPECT_LT(analyser.port().CurrentTime(2), start_s + 10);
  }
}

TEST(CrossoctaveRates, ReadingsAreComparedWithASignalThatIsNeverAheadOfThem) {
  const Rig rig(RigModule{});
  Client client;
  Publisher signal("Signal", 5000), readings("Readings", 10);
  auto publish = [&, level = 1.0f]() mutable {
    level = -level;
    signal.Append(std::vector(500, level));
    readings.Append({{level}});
  };
  for (int i = 0; i < 100; ++i) publish();
  QTimer feeding;
  feeding.callOnTimeout(publish);
  feeding.start(100);

  Analyser analyser(1);
  const std::array pair{client.WaitForChannel("Readings"), client.WaitForChannel("Signal")};
  analyser.Edit([&](Settings& s) { s.channels = pair; });
  EXPECT_TRUE(WaitFor([&] {
    const analysis::CrossSpectrum& spectrum = analyser.spectrum();
    return spectrum.Points() > 0 && spectrum[spectrum.Points() - 1].s22 > 0;
  }));
}

TEST(CrossoctaveRates, ThePulsesOfAPublishedChannelReadTheSameOnNothingAndOnAnOffset) {
  const Rig rig(RigModule{});
  Client client;
  Publisher bare("Bare", 10'000), raised("Raised", 10'000);
  auto publish = [&, sample = 0](int count) mutable {
    std::vector<float> block(count);
    for (float& value : block) value = sample++ % 10'000 < 100 ? 1000.0f : 0.0f;
    bare.Append(block);
    for (float& value : block) ++value;
    raised.Append(block);
  };
  for (int second = 0; second < 10; ++second) publish(10'000);
  QTimer feeding;
  feeding.callOnTimeout([&] { publish(1000); });
  feeding.start(100);

  Analyser analyser(1);
  const std::array pair{client.WaitForChannel("Bare"), client.WaitForChannel("Raised")};
  analyser.Edit([&](Settings& s) { s.channels = pair; });
  // The first block begins amid a pause, which may be from before the channel's start.
  const double start_s = client.CurrentTime(pair[0]);
  ASSERT_TRUE(WaitFor([&] { return client.CurrentTime(pair[0]) > start_s + 3; }));
  for (std::size_t band = kToneBand; band < analyser.spectrum().Points(); ++band) {
    EXPECT_NEAR(analyser.spectrum()[band].s11 / analyser.spectrum()[band].s22, 1, 0.01) << "band " << band;
  }
}

TEST(CrossoctaveRates, TheLowestBandsDoNotHearAnOffsetOfWhichTheirTimeHoldsOnlyAPart) {
  const Rig rig(RigModule{});
  Client client;
  Publisher slow("Slow", 10'000), fast("Fast", 100'000), late("Late", 10'000);
  // The filters reach back 500 s, the ring of the fast channel 450 s, and the late one begins after 300 s.
  const std::vector<float> silence(10'000), offset(100'000, 1000.0f);
  for (int i = 0; i < 600; ++i) {
    slow.Append(silence);
    fast.Append(offset);
    i < 300 ? late.Skip(10'000) : void(late.Append(std::span(offset).first(10'000)));
  }
  QTimer feeding;
  feeding.callOnTimeout([&] {
    slow.Append(std::span(silence).first(1000));
    fast.Append(std::span(offset).first(10'000));
    late.Append(std::span(offset).first(1000));
  });
  feeding.start(100);

  Analyser analyser;
  analyser.Edit([](Settings& s) { s.fraction = BandFraction::kTwentyFourth; });
  for (const QString name : {"Fast", "Late"}) {
    const std::array pair{client.WaitForChannel("Slow"), client.WaitForChannel(name)};
    analyser.Edit([&](Settings& s) { s.channels = pair; });
    ASSERT_TRUE(WaitFor([&] { return std::isnan(analyser.spectrum()[0].s22); }));
    for (int band = 0; band < 24; ++band) {
      EXPECT_FALSE(analyser.spectrum()[band].s22 > 1e-6) << name.toStdString() << band;
    }
  }
}

TEST(CrossoctavePhase, StaysRightAfterOneOfTheChannelsWasOff) {
  const Rig rig({.inputs = {Sine(50, 1), Sine(50, 1, -30)}});
  Client client;
  Analyser analyser;
  analyser.Chart().SetPx(kToneBand - 13);
  client.WaitUntil(0, 7);  // After the pause, the analysis goes back by almost five seconds.
  ASSERT_TRUE(analyser.WaitForReadout("F", 30, 0.1));
  for (const int on : {0, 1}) {
    ASSERT_EQ(client.OnOffChannel(0, 0, on), on);
    client.WaitSeconds(1, 0.5);
  }
  int wrong = 0;
  for (int i = 0; i < 60; ++i) {
    client.WaitSeconds(0, 0.1);
    const double phase = TextOf(Control(analyser, "F")).section('=', 1).toDouble();
    const double level = TextOf(Control(analyser, "A1")).section('=', 1).toDouble();
    wrong += level > 0 && std::abs(phase - 30) > 2;
  }
  // The average in which the channel came back may be spoilt, and a busy machine may show it for a second.
  EXPECT_LT(wrong, 20);
}

TEST(CrossoctaveAtAMegahertz, AStepThatIsLongerThanABlockIsStillMeasured) {
  // The bands move with the rate, so that the tones' band lies at 40 kHz.
  const Rig rig({.rate_hz = 1e6, .inputs = {Sine(40'000, 1), Sine(40'000, 0.5, -30)}});
  Analyser analyser;
  EXPECT_TRUE(analyser.WaitForReadout("A1", 500'000, 500));
  EXPECT_TRUE(analyser.WaitForReadout("F", 30, 0.02));
}

}  // namespace
}  // namespace qelora::crossoctave
