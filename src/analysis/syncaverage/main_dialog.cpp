#include "analysis/syncaverage/main_dialog.h"

#include <QFileInfo>
#include <QHideEvent>
#include <QLabel>
#include <QShowEvent>
#include <limits>
#include <utility>

#include "analysis/common/input_channel.h"
#include "analysis/syncaverage/parameters_dialog.h"
#include "analysis/syncaverage/result_files.h"
#include "frame/decade_position.h"
#include "frame/decade_text.h"
#include "frame/fitted_range.h"
#include "frame/result_file.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::syncaverage {

using frame::SettingsSource;

MainDialog::MainDialog() : Instrument(kProgram) {
  SetUpGraph();
  analysis::LayOutAnalyser(*this, graph_, NewSideColumn());
}

void MainDialog::SetUpGraph() {
  constexpr int kStraightLines = 2;
  constexpr int kRightButton = 2;
  constexpr activex::OleColor kCurveColor = 0x2020C0;
  frame::ApplyGraphColors(graph_);
  graph_->SetClrFon(activex::kButtonFace);
  graph_->SetClrGrf(kCurveColor);
  graph_->SetTypeLine(kStraightLines);
  graph_->SetUporDelta(1e-8);
  analysis::SetXAxis(*graph_, kPeriodPoints, {0, kPeriodDegrees}, {0, kPeriodDegrees});
  connect(graph_, &grid::CGridCtrl::MouseDown, this, [this](int button) {
    if (button == kRightButton) OpenParameters();
  });
}

QWidget* MainDialog::NewSideColumn() {
  using analysis::NewButton;
  using frame::Named;
  stop_->setCheckable(true);
  connect(stop_, &QPushButton::clicked, this, [this] { SetRunning(false); });
  connect(decades_, &QComboBox::activated, this,
          [this](int decade) { Edit([decade](Settings& s) { s.decade = decade; }); });
  const auto level_bar = [this](Input input, const char* tool_tip) {
    return analysis::NewInputLevelBar([this, input] { return port().CurLevel(settings().channels[input]); }, tool_tip);
  };
  auto* side = new QWidget;
  analysis::LayOutSideColumn(*side,
                             {NewButton("parameters", "Параметры", [this] { OpenParameters(); }), new QLabel("Частота"),
                              Named(decades_, "decade", "Частота дискретизации"),
                              NewButton(
                                  "auto_scale", "Автомас.", [this] { AutoScale(); }, "Автомасштабирование"),
                              NewButton(
                                  "start", "Старт", [this] { SetRunning(true); }, "Начало накопления"),
                              Named(stop_, "stop", "Остановка изображения"),
                              NewButton(
                                  "save", "Запись", [this] { SavePeriod(); }, "Записать результаты в файл"),
                              new QLabel("об/мин"), Named(speed_, "speed"), level_bar(kSignal, "Уровень сигнала"),
                              level_bar(kReference, "Уровень опорного сигнала")});
  return side;
}

void MainDialog::CollectSettings(Settings& settings) {
  if (!IsClosing()) windows_.Collect(settings);
  settings.x_start = static_cast<float>(graph_->Mathlx());
  settings.x_span = static_cast<float>(graph_->Mathdx());
  settings.y_start = static_cast<float>(graph_->Mathly());
  settings.y_span = has_y_view_ ? static_cast<float>(graph_->Mathdy()) : 0;
}

void MainDialog::OnApplyParameters(const Settings& previous, SettingsSource source) {
  if (windows_.SetsUpLevelCharts(settings())) EditWithoutApply([](Settings& s) { s.decibels = false; });
  const Description earlier = measured_;
  Describe();
  if (HasNewScale(kSignal) || settings().integration != previous.integration) has_y_view_ = false;
  if (source != SettingsSource::kProgram && source != SettingsSource::kServer) {
    has_y_view_ = source != SettingsSource::kDefaults && settings().y_span > 0;
    RestoreView();
  }
  windows_.Renew(earlier);
  if (!accumulator_ || !measured_.Continues(earlier)) StartMeasuring();
}

void MainDialog::Describe() {
  const auto [signal, reference] = settings().channels;
  measured_ = {settings(), channels()[signal], -channels()[signal].middle, channels()[reference]};
  setWindowTitle(QString(kProgram.title) + " - " + measured_.signal.Title() + " (" + measured_.reference.Title() + ')');
  graph_->Formatxy(windowTitle());
  graph_->FormatX(measured_.AngleReadout());
  graph_->FormatY(measured_.ValueReadout());
  decades_->clear();
  decades_->addItems(frame::DecadeTexts(measured_.signal.rate_hz));
  decades_->setCurrentIndex(settings().decade);
}

void MainDialog::RestoreView() {
  const Settings& s = settings();
  analysis::SetXView(*graph_, {s.x_start, s.x_span > 0 ? s.x_span : kPeriodDegrees});
  if (s.y_span > 0) analysis::SetLevels(*graph_, {s.y_start, s.y_span});
}

void MainDialog::StartMeasuring() {
  reader().Prepare(ReadingFor(settings(), measured_.signal.rate_hz, measured_.reference.rate_hz));
  results_.Clear();
  period_.clear();
  ShowPeriod(std::vector(kPeriodPoints, std::numeric_limits<float>::quiet_NaN()));
  ShowSpeed(0);
  StartReading();
}

void MainDialog::StartReading() {
  const frame::ReaderSet::Hold hold = HoldReaders();
  accumulator_.emplace(AccumulationFor(settings()));
  row_clock_ = analysis::RowClock(settings().averaging_s);
  if (running_ && channels().HasForeign()) reader().Start([this](const frame::Block& block) { Measure(block); });
}

void MainDialog::SetRunning(bool running) {
  stop_->setChecked(!running);
  if (std::exchange(running_, running) == running) return;
  if (!running) reader().Pause();
  StartReading();
}

void MainDialog::OnServerFileMode(int) {
  Reconfigure();
  StartReading();
}

void MainDialog::OnServerSetTime(float time_s) {
  const frame::ReaderSet::Hold hold = HoldReaders();
  accumulator_->Restart();
  reader().SetTime(time_s);
}

void MainDialog::OnServerStartFile(int) {
  SetRunning(true);
  Reconfigure();
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  Settings wanted = CollectedSettings();
  if (ChangeSettings(command, wanted)) RequestApply(wanted);
  if (command.code == kExportCommand) exported_ = command.Integer() > 0 ? kOrdersResult : kPeriodResult;
  if (command.code == kStopCommand || command.code == kStartCommand) SetRunning(command.code == kStartCommand);
}

void MainDialog::OpenParameters() {
  const auto [present, shown] = ShownSettings();
  ParametersDialog dialog(present, shown, this);
  if (dialog.exec() == Accepted) RequestApply(dialog.Result(), shown);
}

void MainDialog::OnClosing() {
  EditWithoutApply([this](Settings& settings) { windows_.Collect(settings); });
  windows_.CloseAll();
}

void MainDialog::showEvent(QShowEvent* event) {
  Instrument::showEvent(event);
  if (!event->spontaneous()) windows_.SetVisible(true);
}

void MainDialog::hideEvent(QHideEvent* event) {
  if (!event->spontaneous()) windows_.SetVisible(false);
}

void MainDialog::Measure(const frame::Block& block) {
  const ShaftBlock shaft{.signal = block.samples[kSignal],
                         .reference = block.samples[kReference],
                         .end = frame::EndInDecade(block, settings().decade),
                         .rate_hz = block.shape.rate_hz,
                         .step_s = block.shape.step_s,
                         .max_level = block.levels[kReference].max,
                         .min_level = block.levels[kReference].min};
  if (std::optional<Average> average = accumulator_->Process(shaft)) results_.Post(std::move(*average));
}

void MainDialog::Show(const Average& average) {
  ShowSpeed(average.speed_rpm);
  if (!average.period.empty()) ShowLevels(average);
  unit().SendResult(static_cast<float>(average.speed_rpm), kSpeedResult);
}

void MainDialog::ShowLevels(const Average& average) {
  period_ = average.period;
  ShowPeriod(period_);
  if (!has_y_view_) AutoScale();

  const std::vector<float> levels =
      settings().decibels ? InDecibels(average.orders, measured_.Reference()) : average.orders;
  windows_.Feed(average, levels, row_clock_.Take(average.end_s, average.span_s));
  unit().SendResults(exported_ == kPeriodResult ? period_ : levels, exported_);
}

void MainDialog::ShowPeriod(std::span<const float> period) {
  graph_->Paint(period);
  windows_.FeedPeriod(period);
}

void MainDialog::ShowSpeed(double speed_rpm) {
  speed_->setText(platform::FormatNumber(u"%7.2f", speed_rpm));
}

void MainDialog::AutoScale() {
  has_y_view_ = !period_.empty();  // Else the first one will be fitted.
  if (has_y_view_) frame::FitChartTo(*graph_, period_);
}

void MainDialog::SavePeriod() {
  if (period_.empty()) return ShowError(frame::kNoResultToSaveText);
  const QString table = PeriodTable(measured_, period_);  // The measurement may begin anew while the user chooses.
  const std::optional<QString> path = frame::AskResultPath(this, {.prefix = kResultPrefix});
  if (!path) return;
  EditWithoutApply([&](Settings& s) { platform::WriteField(s.result_name, QFileInfo(*path).fileName()); });
  if (!WriteTable(*path, table)) ShowSaveError(*path);
}

}  // namespace qelora::syncaverage
