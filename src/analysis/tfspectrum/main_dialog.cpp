#include "analysis/tfspectrum/main_dialog.h"

#include <QBoxLayout>
#include <QScopedValueRollback>
#include <algorithm>
#include <tuple>
#include <utility>

#include "activex/spectrogram/colour_bar.h"
#include "analysis/common/input_channel.h"
#include "analysis/common/picture_rows.h"
#include "analysis/common/side_column.h"
#include "analysis/common/validation.h"
#include "analysis/tfspectrum/parameters_dialog.h"
#include "dsp/statistics.h"
#include "frame/value_format.h"

namespace qelora::tfspectrum {
namespace {

using frame::SettingsSource;

constexpr QSize kFirstWindowSize{760, 412};
/// Each block costs a repaint, which is far more than its rows do.
constexpr double kBlockSeconds = 0.2;
constexpr std::chrono::milliseconds kResonancePeriod{5000};

enum HostResult { kRealPart, kImaginaryPart, kResonances };

}  // namespace

MainDialog::MainDialog() : Instrument(kProgram) {
  constexpr int kProgressStepMs = 30;
  waiting_->SetStepMs(kProgressStepMs);
  frame::ApplyGraphColors(picture_);
  frame::ApplyGraphColors(colours_);
  activex::CoupleColourBar(*picture_, *colours_);
  activex::ShowLevelsOnBar(*picture_, *colours_);
  // Also what the user chooses while the first row is awaited.
  connect(colours_, &colorbar::CColorbarCtrl::MouseWheel, this, [this] { has_colour_range_ = true; });
  connect(colours_, &colorbar::CColorbarCtrl::MouseUp, this, [this] { has_colour_range_ = !colours_->AutoColor(); });
  LayOut();
  StopMeasuring();

  connect(&heterodyne_window_, &HeterodyneWindow::Closed, this, [this] {
    if (!IsClosing()) EditWithoutApply([](Settings& settings) { settings.heterodyne_window = false; });
  });
  if (!analysis::HasFastChannel(channels())) RequestClose();
}

void MainDialog::LayOut() {
  stage_->addWidget(frame::Named(picture_, "picture"));
  stage_->addWidget(frame::Named(waiting_, "waiting"));
  stage_->addWidget(frame::Named(no_rows_, "no_rows"));
  no_rows_->setAlignment(Qt::AlignCenter);
  no_rows_->setWordWrap(true);
  auto* upper = new QWidget;
  analysis::LayOutAnalyser(*upper, stage_, NewSideColumn());
  auto* column = new QVBoxLayout(this);
  column->setContentsMargins({});
  column->setSpacing(0);
  column->addWidget(upper, 1);
  column->addWidget(trace_);
  column->addWidget(resonances_);
  resize(kFirstWindowSize);

  switches_.emplace(*this, kFirstWindowSize.height());
  const auto* trace_switch =
      switches_->Add("show_trace", trace_, "Показать результат фильтрации", "Спрятать результат фильтрации");
  switches_->Add("show_resonances", resonances_, "Показать обработку резонансов", "Спрятать обработку резонансов");
  connect(trace_switch, &activex::CRoundbuttonCtrl::Press, trace_, &TracePanel::Restart);
}

QWidget* MainDialog::NewSideColumn() {
  start_ = analysis::NewButton("start", "Старт", [this] { StartMeasuring(); });
  stop_ = analysis::NewButton("stop", "Стоп", [this] { StopMeasuring(); });
  auto* save = new QPushButton("Запись");
  save->setEnabled(false);
  countdown_->setAlignment(Qt::AlignCenter);

  auto* side = new QWidget;
  analysis::LayOutSideColumn(
      *side, {analysis::NewButton("parameters", "Параметры", [this] { OpenParameters(); }), start_, stop_, save,
              frame::Named(countdown_, "countdown", "Время до первой строки"),
              analysis::NewInputLevelBar([this] { return port().CurLevel(settings().channel); },
                                         "Уровень сигнала в долях диапазона канала")});
  analysis::FillSideColumn(*side, frame::Named(colours_, "colours"));
  side->setContentsMargins(0, 0, 0, PanelSwitches::kButtonSize);
  return side;
}

// Settings ------------------------------------------------------------------------------------------------------------

void MainDialog::Validate(Settings& wanted) const {
  tfspectrum::Validate(wanted, channels());
}

void MainDialog::OnApplyParameters(const Settings& previous, SettingsSource source) {
  const auto decides_levels = [](const Settings& s) {
    return std::tuple(s.channel_id, s.centre_hz, s.band_hz, s.resolution, s.ChosenTransform());
  };
  if (HasNewScale(0) || decides_levels(settings()) != decides_levels(previous)) has_colour_range_ = false;
  ShowTraceInterval();
  trace_->SetUnit(channel().unit);
  settings().heterodyne_window ? heterodyne_window_.Open() : heterodyne_window_.Close();
  if (IsMeasuring() || source == SettingsSource::kFile || source == SettingsSource::kPanel) {
    may_go_on_&& CanGoOn() ? ShowTitle() : StartMeasuring();
  } else if (!IsInitialised()) {
    SetUpPicture();
    reader().Prepare({.channels = {settings().channel}});  // Until the start, the shell stands in for the reader.
  }
}

void MainDialog::OnServerModify(int) {
  // The first row may take minutes.
  const QScopedValueRollback may_go_on(may_go_on_, true);
  Reconfigure();
}

void MainDialog::OpenParameters() {
  const auto [present, shown] = ShownSettings();
  ParametersDialog dialog(present, shown, this);
  if (dialog.exec() == Accepted) RequestApply(dialog.settings(), shown);
}

void MainDialog::TakeTraceInterval(double interval_s) {
  EditWithoutApply([&](Settings& settings) { settings.trace_interval_s = interval_s; });
  ShowTraceInterval();
}

void MainDialog::ShowTraceInterval() {
  trace_->controls().ShowInterval(settings().trace_interval_s);
  heterodyne_window_.ShowInterval(settings().trace_interval_s);
}

// Running -------------------------------------------------------------------------------------------------------------

void MainDialog::StartMeasuring() {
  const frame::ReaderSet::Hold hold = HoldReaders();
  const Transform transform = settings().ChosenTransform();
  const Geometry geometry = settings().GeometryIn(channels());
  ShowTitle();
  progress_.Clear();
  traces_.Clear();
  SetUpPicture();
  zoom_.emplace(geometry, transform);
  ShowProgress({.countdown_s = zoom_->Countdown()});
  stage_->setCurrentWidget(geometry.GivesRows() ? static_cast<QWidget*>(waiting_) : no_rows_);
  start_->setEnabled(false);
  stop_->setEnabled(true);

  measured_ = channel();
  row_clock_ = analysis::RowClock(geometry.RowStepSeconds());
  since_resonances_.start();
  const frame::BlockShape shape = reader().Start({.channels = {settings().channel}, .step_s = kBlockSeconds},
                                                 [this](const frame::Block& block) { Measure(block); });
  reader().SetPollInterval(analysis::PollIntervalFor(shape.step_s, port().IsFileGPS()));
  // What the first baseband sample reaches back to has been recorded already.
  reader().SetTime(port().CurrentTime(settings().channel) - zoom_->LeadLength() / geometry.input_rate_hz +
                   shape.step_s);
}

void MainDialog::ShowTitle() {
  const char* transform = kTransformNames[static_cast<int>(settings().ChosenTransform())].text;
  setWindowTitle(QString("%1 \"Распределение %2\" - %3").arg(kProgram.title, transform, channel().Title()));
}

void MainDialog::StopMeasuring() {
  reader().Pause();
  zoom_.reset();
  stage_->setCurrentWidget(picture_);
  countdown_->clear();
  start_->setEnabled(true);
  stop_->setEnabled(false);
}

void MainDialog::SetUpPicture() {
  constexpr double kRoundingSlack = 1e-6;
  const Geometry geometry = settings().GeometryIn(channels());
  const int decimals = kResolutions[settings().resolution].decimals;
  picture_->SetRows(1);
  picture_->SetColumns(geometry.GivesRows() ? geometry.RowLength() : 1);
  picture_->SetRows(static_cast<int>(settings().history_s / geometry.RowStepSeconds() + kRoundingSlack));
  picture_->SetRowStep(geometry.RowStepSeconds());
  picture_->SetXFirst(geometry.FirstColumnHz());
  picture_->SetXLast(geometry.LastColumnHz());
  picture_->SetXSpan(0);
  picture_->SetTimeSpan(0);
  picture_->SetReadoutFormat(QString::asprintf("Частота %%7.%df Гц, Время %%7.2f c Уровень ", decimals) +
                             frame::kAnySize);
  picture_->Clear();
  resonances_->SetGeometry(geometry, decimals);
}

void MainDialog::Measure(const frame::Block& block) {
  const bool is_finite = dsp::AllFinite(block.samples.front());
  if (!block.continues || !is_finite) {
    zoom_->Reset();
    begin_s_ = block.end_s - block.shape.step_s;
  }
  if (!is_finite) return progress_.Post({.countdown_s = zoom_->Countdown()});
  std::vector<float> rows = zoom_->Process(block.samples.front());
  progress_.Post({std::move(rows), begin_s_ + zoom_->NewestRowSeconds(), zoom_->Countdown()});
  if (wants_trace_) traces_.Post(zoom_->NewestTrace(settings().trace_interval_s));
}

// Results -------------------------------------------------------------------------------------------------------------

void MainDialog::ShowProgress(const Progress& progress) {
  wants_trace_ = !trace_->isHidden() && trace_->controls().IsRunning();
  const bool counts = IsMeasuring() && progress.countdown_s > 0;
  countdown_->setText(counts ? QString::asprintf("Ин = %d, с", progress.countdown_s) : QString());
  if (progress.rows.empty()) return;

  analysis::AppendRows(*picture_, progress.rows, progress.end_s, row_clock_);
  stage_->setCurrentWidget(picture_);
  if (!std::exchange(has_colour_range_, true)) {
    picture_->FitLevelRange();
    activex::ShowLevelsOnBar(*picture_, *colours_);
  }
  if (!resonances_->isHidden() && since_resonances_.hasExpired(kResonancePeriod.count())) ShowResonances();
}

void MainDialog::ShowTrace(const Trace& trace) {
  if (trace.re.empty() || !trace_->controls().IsRunning()) return;
  trace_->Show(trace);
  unit().SendResults(trace.re, kRealPart);
  unit().SendResults(trace.im, kImaginaryPart);
}

void MainDialog::ShowResonances() {
  since_resonances_.start();
  const std::vector<float> average = ResonanceAverage(*picture_);
  if (average.empty()) return;
  resonances_->Show(average);
  unit().SendResults(average, kResonances);
}

}  // namespace qelora::tfspectrum
