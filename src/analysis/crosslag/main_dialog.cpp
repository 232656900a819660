#include "analysis/crosslag/main_dialog.h"

#include <QKeyEvent>
#include <utility>

#include "analysis/common/input_channel.h"
#include "analysis/common/readout_texts.h"
#include "analysis/crosslag/parameters_dialog.h"
#include "analysis/crosslag/result_files.h"
#include "frame/about_box.h"
#include "frame/result_file.h"
#include "platform/files.h"

namespace qelora::crosslag {

using frame::SettingsSource;

MainDialog::MainDialog() : Instrument(kProgram) {
  analysis::LayOutAnalyser(*this, chart_, NewSideColumn());
  frame::AddAboutBox(*this, "О программе", kProgram.title + QString("\ncrosslag, версия 1.0"));
  for (const auto& [window, field] :
       {std::pair(&flat_, &Settings::correlogram), {&relief_, &Settings::correlogram_3d}}) {
    connect(window, &CorrelogramWindow::Closed, this, [this, field = field] {
      if (!IsClosing()) EditWithoutApply([field](Settings& settings) { settings.*field = false; });
    });
  }
}

QWidget* MainDialog::NewSideColumn() {
  using analysis::NewButton;
  stop_->setCheckable(true);
  connect(stop_, &QPushButton::clicked, this, [this] { SetRunning(false); });
  const auto ask_and_save = [this] {
    if (shown_.level.empty()) return ShowError(frame::kNoResultToSaveText);
    if (const std::optional<QString> path = frame::AskResultPath(this, {.prefix = kResultPrefix})) Save(*path);
  };
  const auto level_bar = [this](int side) {
    return analysis::NewInputLevelBar([this, side] { return port().CurLevel(settings().channels[side]); },
                                      "Уровень сигнала в канале " + QString::number(side + 1));
  };
  auto* side = new QWidget;
  analysis::LayOutSideColumn(
      *side,
      {NewButton(
           "parameters", "Параметры", [this] { OpenParameters(); }, "Настройка параметров"),
       NewButton("start", "Старт", [this] { Start(); }), frame::Named(stop_, "stop"),
       NewButton("save", "Запись", ask_and_save), frame::Named(elapsed_, "elapsed"), level_bar(0), level_bar(1)});
  // Enter belongs to the window.
  for (QPushButton* button : side->findChildren<QPushButton*>()) button->setAutoDefault(false);
  return side;
}

void MainDialog::OnApplyParameters(const Settings&, SettingsSource source) {
  const auto [first, second] = settings().channels;
  const Description earlier =
      std::exchange(measured_, {settings(), {channels()[first], channels()[second]}, -channels()[first].middle});
  title_.Set("Взаимный корреляционный анализ - " + channels()[first].Title() + '*' + channels()[second].Title());
  chart_->Describe(measured_);
  if (!measured_.HasSameChannels(earlier)) chart_->ForgetYView();
  if (source == SettingsSource::kFile || source == SettingsSource::kPanel) chart_->Restore(settings().graph, measured_);
  chart_->Formatxy(title_.text());
  RenewWorker(earlier);
  RenewCurves(earlier);
  flat_.Renew(earlier);
  relief_.Renew(earlier);
  measured_.settings.correlogram ? flat_.Open() : flat_.Close();
  measured_.settings.correlogram_3d ? relief_.Open() : relief_.Close();
}

void MainDialog::RenewWorker(const Description& earlier) {
  const bool continues =
      worker_ && measured_.HasSamePoints(earlier) && settings().averaging_s == earlier.settings.averaging_s;
  if (!continues || measured_.Plan() != earlier.Plan()) results_.Clear();
  if (continues) return worker_->Replan(measured_.Plan());
  worker_.emplace(port(), measured_.Plan(), settings().decade, settings().averaging_s);
  reader().Prepare(worker_->ReadingOf(settings().channels));
  StartReading();
}

void MainDialog::RenewCurves(const Description& earlier) {
  const Settings& before = earlier.settings;
  const bool same_points = IsInitialised() && measured_.HasSamePoints(earlier);
  const bool switched_on = settings().maximum > before.maximum || settings().mean > before.mean;
  if (!same_points) shown_ = {};
  if (!same_points || switched_on || settings().interval_s != before.interval_s) RestartHeldCurves();
  PaintCurves();
}

void MainDialog::StartReading() {
  row_clock_ = analysis::RowClock(settings().averaging_s);
  if (!running_ || !channels().HasForeign()) return;
  reader().Start([this](const frame::Block& block) {
    std::optional<Estimate> estimate = worker_->Process(block);
    if (reader().RepeatIfShifted()) return worker_->Forget();
    if (estimate) results_.Post(std::move(*estimate));
    title_.Expect(worker_->SecondsToFill());
  });
}

void MainDialog::SetRunning(bool running) {
  stop_->setChecked(!running);
  if (std::exchange(running_, running) == running) return;
  if (!running) reader().Pause();
  StartReading();
}

void MainDialog::Start() {
  SetRunning(true);
  RestartHeldCurves();
}

void MainDialog::RestartHeldCurves() {
  held_ = HeldCurves(settings().interval_s);
  elapsed_->clear();
}

void MainDialog::OnServerFileMode(int) {
  Reconfigure();
  StartReading();
}

void MainDialog::OnServerStartFile(int) {
  Start();
  Reconfigure();
}

void MainDialog::OnServerSetTime(float time_s) {
  reader().SetTime(time_s - settings().averaging_s);
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  Settings wanted = CollectedSettings();
  if (ChangeSettings(command, channels(), wanted)) RequestApply(wanted);
  exported_ = AskedKind(command).value_or(exported_);
  if (command.code == kSaveCommand) Save(command.text);
  if (command.code == kStopCommand || command.code == kStartCommand) SetRunning(command.code == kStartCommand);
}

void MainDialog::OpenParameters() {
  if (channels().Count() == 0) return;
  const auto [present, shown] = ShownSettings();
  ParametersDialog dialog(present, shown, this);
  if (dialog.exec() == Accepted) RequestApply(dialog.Result(), shown);
}

void MainDialog::OnClosing() {
  flat_.Close();
  relief_.Close();
}

void MainDialog::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) return CloseForUser();
  Instrument::keyPressEvent(event);
}

void MainDialog::Show(const Estimate& estimate) {
  const Settings& s = settings();
  shown_ = estimate.curves;
  if ((s.maximum || s.mean) && held_.Add(shown_.level, s.averaging_s)) {
    elapsed_->setText(analysis::ElapsedText(held_.ElapsedSeconds()));
  }
  PaintCurves();
  const bool fitted = chart_->FitFirstView();
  const analysis::RowPlace place = row_clock_.Take(estimate.end_s, s.averaging_s);
  for (CorrelogramWindow* window : {&flat_, &relief_}) {
    if (fitted) window->TakeLevelsFromMainChart();
    window->Feed(s.windows_show_envelope ? shown_.envelope : shown_.level, place);
  }
  if (IsHosted() && exported_ != ResultKind::kNothing) {
    unit().SendResults(HostResult(exported_, measured_, shown_), static_cast<int>(exported_));
  }
}

void MainDialog::PaintCurves() {
  chart_->ShowCurve(CorrelationChart::kLevel, shown_.level);
  if (settings().maximum) chart_->ShowCurve(CorrelationChart::kMaximum, held_.Maximum());
  if (settings().mean) chart_->ShowCurve(CorrelationChart::kMean, held_.Mean());
  if (settings().envelope) chart_->ShowCurve(CorrelationChart::kEnvelope, shown_.envelope);
}

void MainDialog::Save(const QString& path) {
  if (shown_.level.empty()) return ShowError(frame::kNoResultToSaveText);
  const QString table = CorrelationTable(measured_, shown_, held_);
  if (!platform::WriteTextFile(path, table, platform::TextEncoding::kUtf8)) ShowSaveError(path);
}

}  // namespace qelora::crosslag
