#include <QDir>
#include <QMessageBox>
#include <cmath>

#include "frame/entry_guard.h"
#include "measurements/straingauge/main_dialog.h"
#include "measurements/straingauge/parameters_dialog.h"
#include "support/client/client.h"
#include "support/devices/devices.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/rig.h"
#include "support/typed_numbers.h"
#include "support/wait.h"

namespace qelora::straingauge {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(straingauge, .settings_file = "strain1.cfg", .block_size = 1460, .copy_data_code = 1,
                           .family = frame::Family::kOlder, .probe = {1444, 1});

class Straingauge : public testing::Test {
 protected:
  /// Waits until a tenth of a second of the meter's channel has this value throughout.
  bool Publishes(int measured, double expected, double tolerance) {
    return client_.WaitForLevel("Тенз. " + client_.Commentary(measured), 2500, expected, tolerance);
  }

  Rig rig_{RigModule{.bits = 32, .inputs = {Dc(0), Dc(0.01), Dc(5), Sine(225, 0.01, 120), Sine(225, 5)}}};
  Client client_;
};

TEST_F(Straingauge, WeighsWithALoadCellAndResets) {
  RunningDialog<MainDialog> meter;
  EXPECT_EQ(NumberIn(Control(meter, "value")), std::nullopt) << "before the first reading";
  EXPECT_FALSE(Control(meter, "reference").isEnabled());
  ASSERT_TRUE(InModalDialog([&] { Click(Control(meter, "parameters")); },
                            [](QWidget& dialog) {
                              Click(Control(dialog, "relative"));
                              Control<QLineEdit>(dialog, "unit_text").setText("Н");
                              Control<QLineEdit>(dialog, "sensitivity").setText("2,0");
                              Control<QLineEdit>(dialog, "smoothing").setText("none");
                              Type(Control(dialog, "range"), "100");
                            }));
  Choose(Control<QComboBox>(meter, "reference"), 2);
  Choose(Control<QComboBox>(meter, "measured"), 1);
  EXPECT_EQ(meter.settings().smoothing_ms, 10);
  EXPECT_TRUE(Publishes(1, 100, 0.01));
  const int published = client_.WaitForChannel("Тенз. " + client_.Commentary(1));
  EXPECT_EQ(client_.Conversion(published), "Н");
  EXPECT_EQ(client_.MaxLevel(published), 100);
  EXPECT_TRUE(WaitForReading(Control(meter, "value"), 100, 1));
  EXPECT_EQ(TextOf(Control(meter, "unit")), "Н");

  test::ExpectTypedNumbers(0, 5000, [&](const QString& text) {
    Type(Control(meter, "reset_target"), text);
    return meter.CollectedSettings().reset_target;
  });
  Type(Control(meter, "reset_target"), "250.4");
  EXPECT_EQ(TextOf(Control(meter, "reset_target")), "250");
  EXPECT_EQ(meter.CollectedSettings().reset_target, 250.4f);
  Click(Control(meter, "reset"));
  EXPECT_TRUE(Publishes(1, 250.4, 1.1));

  const Publisher silent("Silent", 1000);
  Choose(Control<QComboBox>(meter, "measured"), "Silent");
  EXPECT_EQ(TextOf(Control(meter, "value")), "*****");
}

TEST_F(Straingauge, ATargetThatIsNoNumberResetsNothing) {
  frame::EntryGuard guard;
  qApp->installEventFilter(&guard);
  RunningDialog<MainDialog> meter;
  ASSERT_TRUE(QTest::qWaitForWindowActive(&meter));
  Retype(Control(meter, "reset_target"), "5 kg");
  const QWidget& reset = Control(meter, "reset");
  QTest::mouseClick(meter.windowHandle(), Qt::LeftButton, {}, reset.mapTo(&meter, reset.rect().center()));
  EXPECT_TRUE(meter.findChild<QMessageBox*>()) << "a reset would be to the earlier target";
}

TEST_F(Straingauge, ObeysAUnitHostInCarrierModeAndByATable) {
  HostedProgram meter("straingauge");
  for (const auto& [code, value] : {std::pair(0, 3), {1, 4}, {8, 1}, {9, 1}, {13, 200}, {4, 2}, {5, 100}, {11, 7}}) {
    meter.SetParam(code, value);
  }
  EXPECT_TRUE(Publishes(3, -50, 0.1));

  WriteFile(CalibrationPath("beam.clb"), "-0.002 -30\n0 -10\n0.002 0\n");
  meter.SetParam(3, 0);
  meter.SetParam(2, 1);
  meter.SetText(6, "../beam.clb");
  meter.SetText(7, "мкм");
  meter.SetParam(10, 1);
  EXPECT_TRUE(Publishes(3, 20, 0.02));
  EXPECT_EQ(client_.Conversion(client_.QuanChan() - 1), "мкм");
  EXPECT_EQ(client_.MaxLevel(client_.QuanChan() - 1), 30);
  meter.DropResults();
  EXPECT_TRUE(meter.WaitForValue(20, 5));

  meter.SetParam(12, -100);
  meter.SetParam(14);
  EXPECT_TRUE(Publishes(3, -100, 6));
}

void EnterCell(PointList& points, int row, int column, const QString& text) {
  points.BeginEdit(row, column);
  Type(*points.indexWidget(points.currentIndex()), text);
}

/// Saves under this path, and gives the answer to the question that must then come.
void SaveAs(QWidget& dialog, const QString& path, QMessageBox::StandardButton answer) {
  QTimer look;
  look.callOnTimeout([&] {
    if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) box->button(answer)->click();
  });
  look.start(1);
  ChooseFile([&] { Click(Control(dialog, "save")); }, path);
}

TEST_F(Straingauge, BlendsNoReadingsOfTwoSensitivities) {
  HostedProgram meter("straingauge");
  for (const auto& [code, value] : {std::pair(0, 2), {2, 0}, {3, 0}, {8, 0}, {9, 0}}) meter.SetParam(code, value);
  ASSERT_TRUE(meter.WaitForValue(5000, 1));
  SaveSensors(5, "V", 1);
  double value = 5000;
  while (value > 4999) value = meter.NextResult().at(0);
  EXPECT_NEAR(value, 5, 0.001);
}

TEST(StraingaugeAlone, HasNoRelativeValueWithoutAnExcitation) {
  const Rig rig(RigModule{.bits = 32, .inputs = {Dc(0.01), Sum({Dc(0.002), Noise(0.0001, 1)}), Dc(5)}});
  HostedProgram meter("straingauge");
  for (const auto& [code, value] : {std::pair(0, 0), {1, 2}, {4, 2}, {5, 100}, {8, 1}}) meter.SetParam(code, value);
  ASSERT_TRUE(meter.WaitForValue(100, 3));
  for (const int alternating : {0, 1}) {
    meter.SetParam(9, alternating);
    meter.SetParam(1, 1);
    EXPECT_TRUE(WaitFor([&] { return std::isnan(meter.NextResult().at(0)); }));
    for (int result = 0; result < 10; ++result) EXPECT_TRUE(std::isnan(meter.NextResult().at(0)));
  }
  meter.SetParam(9, 0);
  meter.SetParam(1, 2);
  EXPECT_TRUE(meter.WaitForValue(100, 3));
}

TEST_F(Straingauge, TakesACalibrationTableFromItsOwnReadings) {
  RunningDialog<MainDialog> meter;
  meter.Edit([](Settings& s) { s.relative = 1; });
  Choose(Control<QComboBox>(meter, "reference"), 2);
  Choose(Control<QComboBox>(meter, "measured"), 1);
  const auto calibrate = [&](QWidget& dialog) {
    auto& points = static_cast<PointList&>(Control<QTableWidget>(dialog, "points"));
    Click(Control(dialog, "gauge"));
    EXPECT_FALSE(points.isVisible());
    Click(Control(dialog, "use_table"));
    Click(Control(dialog, "calibrating"));
    EXPECT_EQ(TextOf(Control(meter, "unit")), "");
    EXPECT_TRUE(WaitForReading(Control(meter, "value"), 0.002, 1e-6));
    Choose(Control<QComboBox>(dialog, "point_count"), 1);
    EnterCell(points, 0, PointList::kValue, "0,5");
    EnterCell(points, 1, PointList::kValue, "40");
    points.indexWidget(points.currentIndex())->actions().at(0)->trigger();
    const QString shown = TextOf(Control(meter, "value"));
    points.EndEdit();
    EXPECT_EQ(points.Text(1, PointList::kReading), shown);
    EnterCell(points, 1, PointList::kReading, "4e-3");
    SaveAs(dialog, ScratchPath("own"), QMessageBox::Ok);
    Click(Control(dialog, "apply"));
  };
  ASSERT_TRUE(InModalDialog([&] { Click(Control(meter, "parameters")); }, calibrate));
  EXPECT_EQ(ReadFile(CalibrationPath("own.clb")),
            "0.000000\t0.500000\r\n0.004000\t40.000000\r\n0.004000\t40.000000\r\n");
  EXPECT_EQ(TextOf(Control(meter, "unit")), "кг");
  EXPECT_TRUE(Publishes(1, 20.25, 0.01));
}

TEST(Param, LosesNeitherAFileNorARowUnasked) {
  const QByteArray sixteen_points = QByteArray("0.000123456\t2.000000\r\n").repeated(16);
  WriteFile(CalibrationPath("long.clb"), sixteen_points);
  const QString other = WriteFile(CalibrationPath("other.clb"), "precious");
  const double live_reading = 0;
  Param dialog({.header = {}, .use_table = 1, .sensor_kind = SensorKind::kGauge}, live_reading, nullptr);
  dialog.show();
  ChooseFile([&] { Click(Control(dialog, "browse")); }, WriteFile(ScratchPath("long.clb"), ""));

  SaveAs(dialog, ScratchPath("other.clb"), QMessageBox::Cancel);
  EXPECT_EQ(ReadFile(other), "precious");
  SaveAs(dialog, ScratchPath("other.clb"), QMessageBox::Ok);
  EXPECT_EQ(ReadFile(other), sixteen_points);

  QString failed;
  QObject::connect(dialog.calibration(), &CalibrationEditor::SaveFailed, [&](const QString& path) { failed = path; });
  QDir().mkdir(CalibrationPath("folder.clb"));
  SaveAs(dialog, ScratchPath("folder.clb"), QMessageBox::Ok);
  EXPECT_EQ(failed, CalibrationPath("folder.clb"));
  EXPECT_EQ(dialog.calibration()->FileName(), "other.clb");

  Choose(Control<QComboBox>(dialog, "point_count"), 0);
  EXPECT_TRUE(InModalDialog([&] { Click(Control(dialog, "apply")); }, [](QWidget&) {}));
  EXPECT_TRUE(dialog.isVisible());
}

}  // namespace
}  // namespace qelora::straingauge
