#include "analysis/windows/spectrogram_window.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QPushButton>
#include <utility>

#include "activex/colorbar/colorbar_ctrl.h"
#include "activex/spectrogram/colour_bar.h"
#include "analysis/common/readout_texts.h"
#include "analysis/windows/chart_setup.h"
#include "analysis/windows/function_window.h"
#include "analysis/windows/history_window.h"
#include "analysis/windows/number_edit.h"

namespace qelora::analysis {
namespace {

using activex::SpectrogramView;
using colorbar::CColorbarCtrl;

constexpr int kFewestRows = 10;
constexpr double kUsualIntervalS = 100;
constexpr activex::OleColor kRed = 0x0000FF;

bool& KeptState(WindowPreferences& preferences, SectionAxis axis) {
  return axis == SectionAxis::kTime ? preferences.time_section : preferences.frequency_section;
}

}  // namespace

SpectrogramWindow::SpectrogramWindow(WindowContext& context, SpectrogramForm form, Quantity quantity)
    : ChildWindow(context),
      style_(StyleOf(context.analyser, form)),
      form_(form),
      quantity_(quantity),
      view_(MakeSpectrogramView(form)),
      bar_(new CColorbarCtrl) {
  SetView(view_);
  view_->SetXUnit("Гц");
  view_->SetTimeUnit("сек.");
  AddControls();
  activex::CoupleColourBar(*view_, *bar_);

  refresh_soon_.setSingleShot(true);
  connect(&refresh_soon_, &QTimer::timeout, this, [this] {
    view_->update();
    ForOpenSections(&SectionWindow::Refresh);
  });
  connect(view_, &SpectrogramView::CursorMoved, this, [this] { ForOpenSections(&SectionWindow::FollowCursor); });
}

void SpectrogramWindow::AddControls() {
  if (!style_.saves) AddExitButton();
  if (style_.interval) AddStartAndStop();
  if (style_.saves) AddButton("save", "Запись", [this] { Save(); })->setToolTip("Запись результатов в файл");
  if (style_.interval) AddIntervalControls();
  if (style_.has_sections) AddSectionButtons();
  if (style_.keeps_look) AddColourBox();
  bar_->setObjectName("colour_bar");
  bar_->setToolTip("Цветовой аналог уровня сигнала");
  AddControl(bar_, 1);
  if (style_.saves) AddExitButton();
}

void SpectrogramWindow::AddIntervalControls() {
  AddLabel(style_.interval->label);
  interval_ = new NumberEdit("interval");
  interval_->setToolTip("Время накопления");
  AddControl(interval_);
  QPushButton* apply = AddButton("apply", "Применить", [this] { ApplyInterval(); });
  apply->setToolTip("Нажмите для вступления изменений в силу");
  apply->setFocus();
}

void SpectrogramWindow::AddSectionButtons() {
  AddLabel("Сечение");
  auto* pair = new QWidget;
  auto* row = new QHBoxLayout(pair);
  row->setContentsMargins({});
  row->setSpacing(2);
  for (const SectionAxis axis : {SectionAxis::kFrequency, SectionAxis::kTime}) {
    auto* button = new QPushButton(axis == SectionAxis::kTime ? "T" : "F");
    button->setObjectName(axis == SectionAxis::kTime ? "time_section" : "frequency_section");
    button->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    connect(button, &QPushButton::clicked, this, [this, axis] { OpenSection(axis); });
    row->addWidget(button);
  }
  AddControl(pair);
}

void SpectrogramWindow::AddColourBox() {
  colour_box_ = new QCheckBox("Цветной вид");
  colour_box_->setObjectName("colour_view");
  colour_box_->setToolTip("Выбор цветной или черно-белой графики");
  connect(colour_box_, &QCheckBox::clicked, this, &SpectrogramWindow::SetColourView);
  AddControl(colour_box_);
}

void SpectrogramWindow::Retitle() {
  setWindowTitle(Caption(style_.subject ? style_.subject : NameOf(quantity_)));
  QString unit;
  if (style_.readout_unit == ReadoutUnit::kShort) unit = ShortUnit(info(), quantity_);
  if (style_.readout_unit == ReadoutUnit::kFull) unit = info().unit;
  view_->SetReadoutFormat(LevelReadout(style_.readout, info().decibels, unit));
}

void SpectrogramWindow::Reset() {
  TakeAxesFromMainChart();
  TakeColoursFromMainChart();
  if (style_.keeps_look) SetColourView(context().preferences.colour_view);
  StartHistory(WantedRows());
}

void SpectrogramWindow::FollowPreferences(const WindowPreferences& earlier) {
  const WindowPreferences& preferences = context().preferences;
  if (style_.keeps_look) SetColourView(preferences.colour_view);
  if (!style_.kept_interval) return;
  // Settings hold the interval as a float, so one that only went there and back is the same.
  if (static_cast<float>(preferences.*style_.kept_interval) != static_cast<float>(earlier.*style_.kept_interval)) {
    StartHistory(WantedRows());
  }
}

void SpectrogramWindow::Feed(std::span<const float> values) {
  // Only now the main chart has been fitted to the levels of a new measurement.
  if (std::exchange(awaits_levels_, false)) TakeLevelsFromMainChart();
  view_->AppendRowUnseen(values);
  if (!refresh_soon_.isActive()) refresh_soon_.start(kRepaintDelay);
}

void SpectrogramWindow::Skip(int results) {
  AppendRow(*view_, {}, {.blank = results, .rows = 0});
}

void SpectrogramWindow::OnStart() {
  if (style_.start == StartAction::kAppliesInterval) ApplyInterval();
  if (style_.start == StartAction::kClears) view_->Clear();
}

void SpectrogramWindow::OnOpened() {
  for (const SectionAxis axis : {SectionAxis::kFrequency, SectionAxis::kTime}) {
    if (style_.keeps_look && KeptState(context().preferences, axis)) OpenSection(axis);
  }
}

void SpectrogramWindow::OnClosed() {
  ForOpenSections(&SectionWindow::Close);
  applied_interval_s_.reset();
  view_->SetRows(1);  // Gives the memory back.
}

void SpectrogramWindow::OnEnter() {
  if (interval_ && interval_->isModified()) ApplyInterval();
}

void SpectrogramWindow::TakeAxesFromMainChart() {
  glchart::CGlchartCtrl& main_chart = context().main_chart;
  const Range whole = WholeSpectrum(info(), main_chart);
  const Range in_view = FrequenciesInView(main_chart);
  const int points = info().Points();
  view_->SetColumns(points);
  view_->SetXFirst(whole.start);
  view_->SetXLast(whole.start + whole.span * (points - 1) / points);
  view_->SetXTable(info().band_centres_hz);
  view_->SetXStart(in_view.start);
  view_->SetXSpan(in_view.span);
  view_->BringCursorIntoView();
  TakeLevelsFromMainChart();
  awaits_levels_ = true;
}

void SpectrogramWindow::TakeLevelsFromMainChart() {
  const Range levels = quantity_ == Quantity::kCoherence ? Range{0, 1} : FirstLevels(quantity_, context().main_chart);
  view_->SetLevelLow(levels.start);
  view_->SetLevelSpan(levels.span);
  activex::ShowLevelsOnBar(*view_, *bar_);
}

void SpectrogramWindow::TakeColoursFromMainChart() {
  const glchart::CGlchartCtrl& main_chart = context().main_chart;
  view_->SetBackColor(main_chart.ClrFon());
  view_->SetLegendColor(main_chart.ClrLeg());
  view_->SetDigitColor(main_chart.ClrDig());
  view_->SetGridColor(kRed);
  bar_->SetClrFon(main_chart.ClrFon());
  bar_->SetClrDig(main_chart.ClrDig());
  bar_->SetClrGrd(kRed);
}

void SpectrogramWindow::SetColourView(bool on) {
  context().preferences.colour_view = on;
  colour_box_->setChecked(on);
  view_->SetGreyscale(!on);
  bar_->SetBlack(!on);
}

double SpectrogramWindow::WantedRows() const {
  if (style_.first_rows > 0 && !applied_interval_s_) return style_.first_rows;
  const double interval_s =
      style_.kept_interval ? context().preferences.*style_.kept_interval : applied_interval_s_.value_or(0);
  return std::round((interval_s > 0 ? interval_s : kUsualIntervalS) / info().row_step_s);
}

void SpectrogramWindow::ApplyInterval() {
  const IntervalRule& rule = *style_.interval;
  const double typed_s = interval_->Value();
  const double interval_s = typed_s <= rule.too_short_s ? 1 : std::min(typed_s, rule.longest_s);
  StartHistory(rule.rounds_down ? info().WholeRowsIn(interval_s) : std::round(interval_s / info().row_step_s));
  applied_interval_s_ = view_->Rows() * view_->RowStep();
  interval_->ShowValue(*applied_interval_s_, rule.format);
  if (style_.kept_interval) context().preferences.*style_.kept_interval = *applied_interval_s_;
}

void SpectrogramWindow::StartHistory(double rows) {
  view_->SetRowStep(info().row_step_s);
  // A time section must fit its chart. The view cuts the rows down further, to its capacity.
  view_->SetRows(rows > kFewestRows ? static_cast<int>(std::min<double>(rows, glchart::kMaxSize)) : kFewestRows);
  view_->Clear();
  if (interval_) interval_->ShowValue(view_->Rows() * view_->RowStep(), style_.interval->first_format);
  ForOpenSections(&SectionWindow::Reset);
  ForOpenSections(&SectionWindow::FollowCursor);
}

SectionWindow* SpectrogramWindow::Section(SectionAxis axis) const {
  const auto found = sections_.find(axis);
  return found != sections_.end() && found->second->IsOpen() ? found->second.get() : nullptr;
}

void SpectrogramWindow::OpenSection(SectionAxis axis) {
  std::unique_ptr<SectionWindow>& section = sections_[axis];
  if (!section) {
    section = std::make_unique<SectionWindow>(context(), *view_, axis, quantity_);
    // One that closes together with this window comes back with it.
    connect(section.get(), &ChildWindow::Closed, this, [this, axis] { KeepSectionState(axis, !IsOpen()); });
  }
  KeepSectionState(axis, true);
  section->Open();
  section->raise();
}

void SpectrogramWindow::KeepSectionState(SectionAxis axis, bool open) {
  if (style_.keeps_look) KeptState(context().preferences, axis) = open;
}

void SpectrogramWindow::ForOpenSections(void (SectionWindow::*action)()) {
  for (const SectionAxis axis : {SectionAxis::kFrequency, SectionAxis::kTime}) {
    if (SectionWindow* section = Section(axis)) (section->*action)();
  }
}

void SpectrogramWindow::Save() {
  if (view_->Row(view_->Rows() - 1).empty()) return host().ShowError(kNothingToSaveText);
  SaveAs(SpectrogramDialog(info()), [this](const QString& path) {
    for (int line = 0; const QString& comment : SpectrogramComments(info(), form_)) view_->SetComment(line++, comment);
    return view_->Save(path);
  });
}

}  // namespace qelora::analysis
