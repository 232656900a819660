#include "analysis/narrowspec/main_dialog.h"

#include <QFileInfo>
#include <QTest>

#include "activex/spectrogram/spectrogram_view.h"
#include "analysis/common/readout_texts.h"
#include "analysis/narrowspec/tests/fixture.h"
#include "formats/spectrogram_file.h"
#include "platform/text.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/instrument/floating_windows.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/picture.h"
#include "support/process.h"
#include "support/signals.h"

namespace qelora::narrowspec {
namespace {

using namespace test;
using analysis::Averaging;
using testing::ElementsAre;

/// The real main window on the real server.
class Narrowspec : public OnTheRig {
 protected:
  void SetUp() override { dialog_.emplace(); }

  void Edit(const std::function<void(Settings&)>& change) { dialog_->Edit(change); }
  QWidget& Main(const QString& name) { return Control(*dialog_, name); }
  glchart::CGlchartCtrl& Chart() { return Control<glchart::CGlchartCtrl>(*dialog_, "chart"); }

  testing::AssertionResult PeakIs(const QString& frequency, double level) {
    const testing::AssertionResult found = WaitForText(Main("peak_frequency"), frequency);
    return found ? WaitForReading(Main("peak_level"), level, 0.005) : found;
  }

  void InParameters(const std::function<void(QWidget&)>& act) {
    ASSERT_TRUE(InModalDialog([&] { Click(Main("parameters")); }, act));
  }

  static QString Save(const QWidget& window, const QString& path = {}) {
    return ChooseFile([&] { Click(Control(window, "save")); }, path);
  }

  /// Saves the window's table until it has so many rows.
  static SavedTable SaveWhenFilled(const QWidget& window, std::size_t rows) {
    std::optional<SavedTable> table;
    EXPECT_TRUE(WaitFor([&] { return table.emplace(Save(window)).rows.size() >= rows; }));
    return *table;
  }

  /// Of 2 s, from the channel "Source" that `feed` publishes at 1 kHz.
  testing::AssertionResult FeedOneAverageAndAHalf(const std::function<void(int samples, float peak)>& feed) {
    feed(7000, 1);
    const int index = Client().WaitForChannel("Source");
    Edit([&](Settings& s) {
      s.ChooseChannel(index);
      s.length = 100;
      s.averaging_s = 2;
      s.y_scale = analysis::YScale::kLinear;
    });
    feed(3000, 1);
    return WaitForReading(Main("peak_level"), 0.707, 0.005);
  }

  std::optional<RunningDialog<MainDialog>> dialog_;
};

TEST_F(Narrowspec, ShowsAndSavesAToneWithItsDefaults) {
  ASSERT_TRUE(PeakIs("1000 Гц", 60));
  const QString channel = dialog_->port().Commentary(0);
  EXPECT_EQ(dialog_->windowTitle(), "Узкополосный спектр - " + channel);
  EXPECT_EQ(Chart().Xend(), 12'500);
  EXPECT_EQ(Chart().ShownX().to, 10'000);
  EXPECT_NEAR(Chart().Mathly() + Chart().Mathdy(), 120, 0.01);

  const QString path = Save(*dialog_);
  EXPECT_THAT(QFileInfo(path).fileName().toStdString(), testing::MatchesRegex(R"(narrowspec0*1\.dtu)"));
  const SavedTable table(path);
  ASSERT_EQ(table.head.size(), 10);
  EXPECT_THAT(table.head.first(4),
              ElementsAre("Узкополосный спектр", channel, "",
                          "Частотный диапазон - от 12.50Гц до 12500.00Гц.  Частотное разрешение - 12.50Гц.  "
                          "Полоса анализа - 18.76"));
  EXPECT_TRUE(table.head[6].startsWith("#TydeYData 1 "));
  EXPECT_THAT(table.head.last(2),
              ElementsAre("Частота\tУровень", "Гц\tдБ(0.001" + dialog_->port().Conversion(0) + ")"));
  ASSERT_EQ(table.rows.size(), 1000);
  EXPECT_THAT(table.rows[79], Reads({987.5, 53.99}));
  EXPECT_THAT(table.rows[80], Reads({1000, 60}));
  EXPECT_THAT(table.rows[81], Reads({1012.5, 53.99}));
  EXPECT_EQ(table.rows[999][0], 12'487.5);
}

TEST_F(Narrowspec, TheParametersDialogChangesTheMeasurementOnlyWhenApplied) {
  const auto choose = [](QWidget& window, const char* list, int index) {
    Choose(Control<QComboBox>(window, list), index);
  };
  InParameters([&](QWidget& parameters) {
    EXPECT_EQ(TextOf(Control(parameters, "rate")), "Частота дискретизации: 25000 Гц");
    EXPECT_EQ(TextOf(Control(parameters, "resolution")), "12.5");
    EXPECT_FALSE(Control(parameters, "norm").isEnabled());
    choose(parameters, "channel", kTone10000Hz);
    choose(parameters, "averaging_time", 4);
    Click(Control(parameters, "apply"));
  });
  EXPECT_TRUE(PeakIs("10000 Гц", 60));
  EXPECT_EQ(dialog_->settings().averaging_s, 0.1f);

  InParameters([&](QWidget& parameters) {
    choose(parameters, "channel", kTone300Hz);
    choose(parameters, "range", 1);
    choose(parameters, "representation", 3);
    EXPECT_EQ(TextOf(Control(parameters, "range")), "1000");
    EXPECT_EQ(TextOf(Control(parameters, "resolution")), "1.25");
    Control<QLineEdit>(parameters, "interval").setText("5");
    EXPECT_TRUE(InModalDialog([&] { Click(Control(parameters, "apply")); },
                              [](QWidget& box) { EXPECT_EQ(TextOf(box), "Интервал не может быть меньше 10 секунд"); }));
  });
  EXPECT_TRUE(PeakIs("300 Гц", 63.01));
  EXPECT_EQ(Chart().Xend(), 1250);
  EXPECT_EQ(dialog_->settings().interval_s, 10);

  EXPECT_TRUE(InModalDialog([&] { QTest::keyClick(&*dialog_, Qt::Key_Escape); },
                            [&](QWidget& parameters) {
                              choose(parameters, "transform", 0);
                              EXPECT_EQ(TextOf(Control(parameters, "resolution")), "0.610352");
                              Click(Control(parameters, "cancel"));
                            }));
  EXPECT_EQ(dialog_->settings().length, 2000);
}

TEST_F(Narrowspec, TheMaximumAverageAndNormAreSavedAndOutliveAStop) {
  const QString norm = WriteFile(ScratchPath("limit.nrm"), "0 10\n2000 30\n");
  Edit([](Settings& s) { s.averaging_s = 0.1f; });
  InParameters([&](QWidget& parameters) {
    ChooseFile([&] { Click(Control(parameters, "norm_file")); }, norm);
    for (const char* curve : {"maximum", "average", "norm"}) Click(Control(parameters, curve));
    Click(Control(parameters, "apply"));
  });
  ASSERT_TRUE(WaitFor([&] { return NumberIn(Main("elapsed")) >= 0.3; }));
  InParameters([](QWidget& parameters) { Click(Control(parameters, "cancel")); });
  EXPECT_GE(NumberIn(Main("elapsed")), 0.3);
  InParameters([](QWidget& parameters) {
    Control<QLineEdit>(parameters, "comment").setText("Опыт 7");
    Click(Control(parameters, "apply"));
  });
  EXPECT_GE(NumberIn(Main("elapsed")), 0.3);
  Click(Main("start_stop"));
  EXPECT_EQ(TextOf(Main("start_stop")), "Старт");

  const SavedTable table(Save(*dialog_));
  EXPECT_EQ(table.head.value(2), "Опыт 7");
  EXPECT_TRUE(table.head.contains("Частота\tУровень\tМаксимальный\tСредний\tНорма"));
  EXPECT_THAT(table.rows.at(80), Reads({1000, 60, 60, 60, 20}));

  // The frozen curves follow the scale.
  Edit([](Settings& s) { s.y_scale = analysis::YScale::kLinear; });
  EXPECT_TRUE(PeakIs("1000 Гц", 1));
  EXPECT_THAT(SavedTable(Save(*dialog_)).rows.at(80), Reads({1000, 1, 1, 1, 20}));
  Edit([](Settings& s) { s.average_curve = 0; });
  EXPECT_THAT(SavedTable(Save(*dialog_)).rows.at(80), Reads({1000, 1, 1, 20}));

  // Another measurement waits for the button.
  Edit([](Settings& s) {
    s.y_scale = analysis::YScale::kDecibel;
    s.ChooseChannel(kTone300Hz);
  });
  Client().WaitSeconds(0, 0.3);
  EXPECT_EQ(TextOf(Main("peak_frequency")), "");
  EXPECT_TRUE(RedBounds(Chart().grab().toImage(), {0, 40, 10'000, 10'000}).isNull()) << "there is no spectrum yet";
  EXPECT_TRUE(InModalDialog([&] { Click(Main("save")); },
                            [](QWidget& box) { EXPECT_EQ(TextOf(box), analysis::kNothingToSaveText); }));
  Click(Main("start_stop"));
  EXPECT_TRUE(PeakIs("300 Гц", 60));
  EXPECT_LT(SavedTable(Save(*dialog_)).rows.at(80).at(2), 0) << "the maximum is the new channel's";
}

TEST_F(Narrowspec, ReadingAsksForAFileAndARightClickOpensTheParameters) {
  EXPECT_TRUE(
      InModalDialog([&] { Click(Main("read")); },
                    [](QWidget& chooser) { EXPECT_EQ(chooser.windowTitle(), "Прочитать результаты из файла"); }));
  EXPECT_TRUE(InModalDialog([&] { QTest::mouseClick(&*dialog_, Qt::RightButton); },
                            [](QWidget& parameters) { EXPECT_TRUE(parameters.findChild<QWidget*>("resolution")); }));
}

TEST_F(Narrowspec, TheChannelsCorrectionFileIsApplied) {
  const QString path = WriteFile(ScratchPath("c"), "Файл поправки\nГц\t дБ\n0 6\n12500 6\n");
  for (server::ChanParamS& channel : dialog_->port().PointAllInfo().ChanParam) {
    ASSERT_TRUE(platform::WriteField(channel.AFCH, path));
  }
  for (const Averaging averaging : {Averaging::kLinear, Averaging::kExponential}) {
    Edit([&](Settings& s) {
      s.averaging = averaging;
      s.averaging_s = 0.1f;
    });
    EXPECT_TRUE(PeakIs("1000 Гц", 66));
  }
  const QString title = dialog_->windowTitle();
  ASSERT_TRUE(QFile::remove(path));
  Edit([](Settings& s) { s.averaging_s = 0.2f; });
  EXPECT_TRUE(PeakIs("1000 Гц", 60));
  EXPECT_EQ(dialog_->windowTitle(), title + " (файл поправки не применен)");
}

TEST_F(Narrowspec, TheChildWindowsFillAndSave) {
  Chart().SetPx(80);
  Edit([](Settings& s) {
    s.averaging_s = 0.1f;
    s.spectrogram = s.frequency_section = s.time_section = s.spectrogram_3d = s.pass_through = 1;
  });
  EXPECT_THAT(SaveWhenFilled(ShownWindow("Проходная"), 5).rows.at(3), Reads({0.3 / 60, 60}));

  for (const char* caption : {"- Спектрограмма -", "3D-Спектрограмма"}) {
    const std::optional<formats::Spectrogram> file = formats::ReadSpectrogram(Save(ShownWindow(caption)));
    ASSERT_TRUE(file) << caption;
    ASSERT_EQ(file->columns, 1000);
    ASSERT_GE(file->cells.size(), 5 * 1000);
    EXPECT_NEAR(file->cells[4 * 1000 + 80], 60, 0.005);
    EXPECT_NEAR(file->row_step_s, 0.1, 1e-6);
  }
  EXPECT_THAT(SaveWhenFilled(ShownWindow("Сечение по времени"), 1000).rows.at(80), Reads({1000, 60}));
  EXPECT_GE(SaveWhenFilled(ShownWindow("Сечение по частоте"), 5).rows.size(), 5);

  EXPECT_TRUE(InModalDialog(
      [&] {
        Edit([](Settings& s) {
          s.length = 4000;
          s.representation = Representation::kPeak;
        });
      },
      [](QWidget& box) { EXPECT_EQ(TextOf(box), "Нельзя менять полосу анализа при включенной спектрограмме"); }));
  EXPECT_EQ(dialog_->settings().length, 2000);
  EXPECT_TRUE(PeakIs("1000 Гц", 63.01));

  ShownWindow("3D-Спектрограмма").close();
  EXPECT_EQ(dialog_->CollectedSettings().spectrogram_3d, 0);
}

TEST_F(Narrowspec, AnotherChannelDescribedAnewRepeatsNoBlocks) {
  dataport::CDataportCtrl& port = dialog_->port();
  const double start_s = std::floor(port.CurrentTime(0));
  Edit([](Settings& s) {
    s.averaging_s = 0.01f;
    s.pass_through = 1;
  });
  for (int i = 0; i < 10; ++i) {
    emit port.Modify(dataport::ModifyReason::kChannelDescribed);
    const double later_s = port.CurrentTime(0) + 0.1;
    ASSERT_TRUE(WaitFor([&] { return port.CurrentTime(0) > later_s; }));
  }
  Click(Main("start_stop"));
  const double most_blocks = (port.CurrentTime(0) - start_s) / 0.01 + 2;
  EXPECT_LE(SaveWhenFilled(ShownWindow("Проходная"), 1).rows.size(), most_blocks);
}

TEST_F(Narrowspec, TheCepstrumWindowShowsAnEcho) {
  for (const analysis::Transform transform : {analysis::Transform::kDiscrete, analysis::Transform::kFast}) {
    Edit([&](Settings& s) {
      s.ChooseChannel(kNoiseWithEcho);
      s.transform = transform;
      s.averaging_s = 0.4f;
      s.cepstrum = 1;
      s.y_scale = transform == analysis::Transform::kFast ? analysis::YScale::kLinear : analysis::YScale::kDecibel;
    });
    ASSERT_TRUE(WaitFor([&] { return !TextOf(Main("peak_level")).isEmpty(); }));
    const SavedTable table(Save(ShownWindow("Кепстр")));
    ASSERT_EQ(table.rows.size(), dialog_->settings().length / 4);
    EXPECT_EQ(table.head.last(), "сек\tдБ(0.001" + dialog_->port().Conversion(0) + ")") << "whatever Y shows";
    const auto peak = std::ranges::max_element(table.rows.begin() + 1, table.rows.end(), {},
                                               [](const std::vector<double>& row) { return row[1]; });
    EXPECT_EQ(peak->front(), 0.004);
  }
}

TEST_F(Narrowspec, WaitsForAWholeBlockAfterAGapAndSaysSo) {
  Publisher source("Source", 10'000);
  const auto feed = [&](int seconds) {
    for (; seconds > 0; --seconds) source.Append(SineBlock(10'000, 0.1, 1));
  };
  feed(13);
  const int index = Client().WaitForChannel("Source");
  Edit([&](Settings& s) {
    s.ChooseChannel(index);
    s.length = 125'000;
    s.spectrogram = 1;
  });
  const auto& rows = Control<activex::SpectrogramView>(ShownWindow("- Спектрограмма -"), "view");
  const auto count = [&](auto&& is_counted) {
    int counted = 0;
    for (int row = 0; row < rows.Rows(); ++row) counted += !rows.Row(row).empty() && is_counted(rows.Cell(0, row));
    return counted;
  };
  feed(2);
  ASSERT_TRUE(WaitFor([&] { return count([](float) { return true; }) > 0; }));
  const QString title = dialog_->windowTitle();
  source.Skip(5000);
  feed(1);
  EXPECT_TRUE(WaitFor([&] { return dialog_->windowTitle() == title + " : ожидание данных, 12 с"; }));
  feed(13);
  EXPECT_TRUE(WaitFor([&] { return dialog_->windowTitle() == title; }));
  EXPECT_TRUE(WaitFor([&] { return count([](float level) { return std::isnan(level); }) == 12; })) << "from 15 to 28 s";
}

TEST_F(Narrowspec, AnAverageGoesOnAfterAGapThatIsShorterThanItself) {
  Publisher source("Source", 1000);
  const auto feed = [&](int samples, float peak) { source.Append(SineBlock(samples, 0.1, peak)); };
  ASSERT_TRUE(FeedOneAverageAndAHalf(feed));
  source.Skip(2500);
  feed(2500, 2);
  ASSERT_TRUE(WaitFor([&] { return NumberIn(Main("peak_level")) > 0.8; }));
  EXPECT_NEAR(*NumberIn(Main("peak_level")), 1.414, 0.01);

  for (int i = 0; i < 5; ++i) {
    source.Skip(300);
    feed(1000, 4);
  }
  EXPECT_TRUE(WaitForReading(Main("peak_level"), 2.828, 0.02)) << "no second without a pause";

  Edit([](Settings& s) { s.length = 3000; });
  for (int i = 0; i < 5; ++i) {
    source.Skip(300);
    feed(4000, 2);
  }
  EXPECT_TRUE(WaitForReading(Main("peak_level"), 1.414, 0.01)) << "the blocks are longer than the average";
}

TEST_F(Narrowspec, AnAverageGoesOnWhenASensitivityChangesInItsLastDigit) {
  Publisher source("Source", 1000);
  const auto feed = [&](int samples, float peak) { source.Append(SineBlock(samples, 0.1, peak)); };
  ASSERT_TRUE(FeedOneAverageAndAHalf(feed));
  const float range = std::nextafter(10'000.f, 0.f);
  source.VrtChnInfo(0, "Source", "mV", 1000, range, range / 32'768, 0.001f);
  const int index = Client().WaitForChannel("Source");
  ASSERT_TRUE(WaitFor([&] { return dialog_->channels()[index].max_level == range; }));
  feed(1000, 2);
  EXPECT_TRUE(WaitForReading(Main("peak_level"), 1.118, 0.05)) << "about half of each";
}

TEST_F(Narrowspec, TheViewIsKeptUntilItsRangeChangesAndNoWindowReopens) {
  Chart().SetMathlx(500);
  Chart().SetMathdx(1000);
  Chart().SetMathly(20);
  Chart().SetMathdy(50);
  Edit([](Settings& s) { s.spectrogram = s.cepstrum = s.median_filter = 1; });
  dialog_.emplace();
  EXPECT_EQ(dialog_->settings().median_filter, 1);
  EXPECT_EQ(dialog_->settings().spectrogram + dialog_->settings().cepstrum, 0);
  EXPECT_THAT((std::vector{Chart().Mathlx(), Chart().Mathdx(), Chart().Mathly(), Chart().Mathdy()}),
              Reads({500, 1000, 20, 50}));

  // The panel sends the old view together with the new scale and curve.
  Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  ASSERT_TRUE(panel.Edit<Settings>([](Settings& s) {
    s.y_scale = analysis::YScale::kLinear;
    s.maximum_curve = 1;
  }));
  const formats::DtuGraphHeader view = Chart().DtuHeader();
  EXPECT_THAT((std::vector{view.window.x_start, view.window.y_start, view.window.y_span}),
              Reads({500, 0, dialog_->channels()[0].max_level}));
  EXPECT_EQ(view.curves.size(), 2);
}

TEST_F(Narrowspec, UnpacedPlaybackIsAnalysedWhole) {
  const QString folder = ScratchPath("record/");
  RunPython(R"(
import sys, numpy as np
open(sys.argv[1] + 'sig0001.anp', 'w').write('Tone\nFRQ 25000\nFORMAT f2\nMAXLEVEL 10\nREFER 0.001\n')
(2 ** 0.5 * np.sin(2 * np.pi * 0.08 * np.arange(150000))).astype('<f4').tofile(sys.argv[1] + 'sig0001.ana')
)",
            {folder});
  server::ServerInfoS& server = dialog_->port().PointAllInfo();
  ASSERT_TRUE(platform::WritePathField(server.ReaderFolder, folder));
  server.ReaderMode = server::PlaybackMode::kEnter;
  ASSERT_TRUE(WaitFor([&] { return dialog_->windowTitle().endsWith("Tone"); }));
  Chart().SetPx(160);
  Edit([](Settings& s) {
    s.averaging_s = 0.01f;
    s.pass_through = 1;
  });
  Click(Main("start_stop"));

  // The start of playback also starts the analysis. Six seconds hold 593 blocks.
  server.ReaderPosition = 0;
  server.ReaderCommand = server::PlaybackCommand::kStart;
  ASSERT_TRUE(WaitFor([&] { return dialog_->port().CurrentTime(0) >= 6; }));
  for (const std::vector<double>& row : SaveWhenFilled(ShownWindow("Проходная"), 590).rows)
    ASSERT_NEAR(row[1], 60, 0.005);

  // After a jump back the last second is analysed once more.
  emit dialog_->port().SetTime(5);
  EXPECT_LT(SaveWhenFilled(ShownWindow("Проходная"), 690).rows.size(), 700);
}

}  // namespace
}  // namespace qelora::narrowspec
