#include "analysis/windows/pass_through_window.h"

#include <QPushButton>
#include <cmath>

#include "analysis/common/readout_texts.h"
#include "analysis/windows/chart_setup.h"
#include "analysis/windows/number_edit.h"
#include "analysis/windows/window_files.h"
#include "frame/dialog_qel.h"

namespace qelora::analysis {

struct PassThroughStyle {
  const char* time_format;
  const char* level_format;
  /// For a typed frequency.
  const char* bandwidth_format;
  /// The longest history that the user can ask for, and the longest that the settings can.
  int most_points;
  int most_stored_points;
  double most_minutes;
  LevelHistory::Order order;
  bool start_reads_span;
  /// The file names the band, so a history lasts exactly as long as its band. Otherwise "Применить" ends it.
  bool history_is_of_one_band;
};

namespace {

constexpr int kFewestPoints = 10;
constexpr double kSecondsPerMinute = 60;

constexpr PassThroughStyle kNarrowStyle{.time_format = "Время %7.2fмин",
                                        .level_format = "Уровень %7.2f",
                                        .bandwidth_format = "%.3f",
                                        .most_points = 524288,
                                        .most_stored_points = 52428,
                                        .most_minutes = HUGE_VAL,
                                        .order = LevelHistory::Order::kSwept,
                                        .start_reads_span = false,
                                        .history_is_of_one_band = false};

constexpr PassThroughStyle kOctaveStyle{.time_format = "Время %.2f мин",
                                        .level_format = "Уровень %.2f",
                                        .bandwidth_format = "%.2f",
                                        .most_points = 55000,
                                        .most_stored_points = 55000,
                                        .most_minutes = 1000,
                                        .order = LevelHistory::Order::kOldestFirst,
                                        .start_reads_span = true,
                                        .history_is_of_one_band = true};

}  // namespace

PassThroughWindow::PassThroughWindow(WindowContext& context)
    : ChildWindow(context),
      style_(context.analyser == Analyser::kOctavespec ? kOctaveStyle : kNarrowStyle),
      chart_(MakeBarChart()),
      bandwidth_(new NumberEdit("bandwidth")),
      frequency_(new NumberEdit("frequency")),
      span_(new NumberEdit("span")) {
  SetView(chart_);
  chart_->FormatX(style_.time_format);
  AddControls();
  paint_soon_.setSingleShot(true);
  connect(&paint_soon_, &QTimer::timeout, this, &PassThroughWindow::PaintHistory);
  connect(&context.main_chart, &glchart::CGlchartCtrl::DblClick, this, &PassThroughWindow::TuneToCursor);
}

void PassThroughWindow::AddControls() {
  AddStartAndStop();
  AddButton("save", "Запись", [this] { Save(); });
  AddLabel("Полоса(Гц)");
  bandwidth_->setReadOnly(true);
  AddControl(bandwidth_);
  AddLabel("Частота(Гц)");
  AddControl(frequency_);
  AddLabel("Интервал(м)");
  AddControl(span_);
  AddButton("apply", "Применить", [this] { Apply(); })->setFocus();
  AddExitButton();
}

void PassThroughWindow::Retitle() {
  setWindowTitle(Caption("Проходная"));
  chart_->Formatxy(windowTitle());
  chart_->FormatY(LevelReadout(style_.level_format, info().decibels, info().unit));
}

void PassThroughWindow::Reset() {
  Tune(frequency_hz_);
  StartHistory(LimitStoredLength(context().preferences.pass_through_length));
  SetLevels(*chart_, LevelsInView(context().main_chart));
}

void PassThroughWindow::FollowPreferences(const WindowPreferences& earlier) {
  const int length = LimitStoredLength(context().preferences.pass_through_length);
  if (length != LimitStoredLength(earlier.pass_through_length)) StartHistory(length);
}

void PassThroughWindow::Feed(std::span<const float> values) {
  history_.Append(values[std::min<std::size_t>(info().PointAt(frequency_hz_), values.size() - 1)]);
  if (!paint_soon_.isActive()) paint_soon_.start(kRepaintDelay);
}

void PassThroughWindow::OnStart() {
  StartHistory(style_.start_reads_span ? TypedLength() : history_.Capacity());
}

void PassThroughWindow::OnEnter() {
  if (frequency_->isModified() || span_->isModified()) Apply();
}

void PassThroughWindow::Apply() {
  Tune(frequency_->Value(), style_.bandwidth_format);
  if (!style_.history_is_of_one_band) history_.Clear();
  SetLength(TypedLength());
}

void PassThroughWindow::Tune(double frequency_hz, const char* bandwidth_format) {
  const int earlier_point = info().PointAt(frequency_hz_);
  frequency_hz_ = std::min(frequency_hz, info().rate_hz / 2);
  const int point = info().PointAt(frequency_hz_);
  if (style_.history_is_of_one_band && point != earlier_point) history_.Clear();
  if (info().HasBands()) frequency_hz_ = info().FrequencyOf(point);
  frequency_->ShowValue(frequency_hz_, "%.2f");
  bandwidth_->ShowValue(info().BandwidthOf(point), bandwidth_format);
}

void PassThroughWindow::TuneToCursor() {
  Tune(info().FrequencyOf(context().main_chart.Px()));
}

int PassThroughWindow::TypedLength() const {
  const double minutes = std::clamp(span_->Value(), 1.0, style_.most_minutes);
  const int most = std::min(style_.most_points, glchart::kMaxSize);
  return std::clamp<double>(info().WholeRowsIn(minutes * kSecondsPerMinute), kFewestPoints, most);
}

int PassThroughWindow::LimitStoredLength(int length) const {
  return std::clamp(length, kFewestPoints, style_.most_stored_points);
}

void PassThroughWindow::StartHistory(int length) {
  history_.Clear();
  SetLength(length);
}

void PassThroughWindow::SetLength(int length) {
  context().preferences.pass_through_length = length;
  history_.SetCapacity(length);
  const Range minutes{0, length * info().row_step_s / kSecondsPerMinute};
  span_->ShowValue(minutes.span, "%.2f");
  SetXAxis(*chart_, length, minutes, minutes);
  PaintHistory();
}

void PassThroughWindow::PaintHistory() {
  chart_->Paint(history_.AlongAxis(style_.order));
}

void PassThroughWindow::Save() {
  if (history_.IsEmpty()) return host().ShowError(kNothingToSaveText);
  SaveAs(CurveDialog(info()), [this](const QString& path) {
    return WritePassThrough(path, info(), info().PointAt(frequency_hz_), history_.OldestFirst());
  });
}

}  // namespace qelora::analysis
