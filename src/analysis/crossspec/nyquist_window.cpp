#include "analysis/crossspec/nyquist_window.h"

#include <QFocusEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QMessageBox>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QTimer>
#include <algorithm>
#include <cmath>
#include <utility>

#include "activex/common/number_entry.h"
#include "activex/glchart/glchart_ctrl.h"
#include "analysis/common/readout_texts.h"
#include "frame/controls.h"

namespace qelora::crossspec {
namespace {

// The plotter's `TypeCoord`. Its time axis carries the frequency.
constexpr int kPlaneXY = 4;
constexpr int kSpaceXYT = 8;

/// The read-out finds no point that lies further away. The product of two second derivatives passes 1e14.
constexpr float kLevelLimit = 1e30F;
constexpr float kSmallestPlaneSpan = 1e-5F;
constexpr int kLongestText = 99;

}  // namespace

void NyquistState::SetScale(const BandScale& scale) {
  if (scale == scale_) return;
  scale_ = scale;
  SetBand(scale.WholeBand());
}

void NyquistState::SetBand(const NyquistBand& band) {
  band_ = band;
  emit BandChanged();
}

NyquistWindow::NyquistWindow(analysis::WindowContext& context, NyquistState& state, View view)
    : ChildWindow(context), state_(state), view_(view) {
  SetUpPlotter();
  SetView(plotter_);
  AddExitButton();
  AddButton("start", "Старт", [this] { hold_->setChecked(false); });
  hold_ = AddButton("stop", "Стоп", [] {});
  hold_->setCheckable(true);
  AddLabel("Диап. частот");
  from_ = AddFrequencyBox("from", "От");
  to_ = AddFrequencyBox("to", "До");
  AddSquareScaleButton();
  AddButton("apply", "Применить", [this] { ApplyBand(); });
  connect(&state_, &NyquistState::BandChanged, this, &NyquistWindow::ShowBand);
}

void NyquistWindow::Retitle() {
  setWindowTitle(Caption(view_ == View::kSpace ? "Диаграмма Найквиста 3D" : "Диаграмма Найквиста"));
  plotter_->FormatT("Частота %7.2fГц");
  plotter_->FormatX("Уровень " + analysis::LinearLevelFormat(info().unit));
  plotter_->FormatY("Уровень " + analysis::LinearLevelFormat(info().unit));
}

void NyquistWindow::Reset() {
  plotter_->SetDeltaT(static_cast<float>(info().row_step_s));
  plotter_->ResetPlotter();
  if (std::exchange(scaled_for_, info().unit) != info().unit) unscaled_ = true;
  real_.clear();
  imaginary_.clear();
}

void NyquistWindow::Plot(std::vector<float> real, std::vector<float> imaginary) {
  if (hold_->isChecked()) return;
  real_ = std::move(real);
  imaginary_ = std::move(imaginary);
  DrawBand();
  if (!std::exchange(unscaled_, false)) return;
  plotter_->SetUporDelta(std::min(kSmallestPlaneSpan, 10 * static_cast<float>(context().main_chart.UporDelta())));
  plotter_->AutoScale();
}

void NyquistWindow::OnOpened() {
  hold_->setChecked(false);
  unscaled_ = true;
  state_.SetBand(state_.scale().WholeBand());
}

bool NyquistWindow::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() == QEvent::FocusOut && !complaining_) {
    const Qt::FocusReason reason = static_cast<QFocusEvent*>(event)->reason();
    // Not for another window or the box's own menu; and only once the focus has arrived where it was going.
    if (reason != Qt::ActiveWindowFocusReason && reason != Qt::PopupFocusReason) {
      QTimer::singleShot(0, this, [this, watched] { CheckLeftBox(static_cast<QLineEdit*>(watched)); });
    }
  }
  return false;
}

void NyquistWindow::SetUpPlotter() {
  const glchart::CGlchartCtrl& main_chart = context().main_chart;
  plotter_->SetClrFon(main_chart.ClrFon());
  plotter_->SetClrGrd(main_chart.ClrGrd());
  plotter_->SetClrCur(main_chart.ClrCrs());
  plotter_->SetClrLeg(main_chart.ClrLeg());
  plotter_->SetClrNum(main_chart.ClrDig());
  plotter_->SetClrGrfBeg(main_chart.ClrGrf());
  plotter_->SetClrGrfEnd(main_chart.ClrGrf());
  plotter_->SetTypeLine(xychart::kVerticalLines | xychart::kHorizontalLines);
  plotter_->SetUporDelta(kSmallestPlaneSpan);
  plotter_->SetUporXNis(-kLevelLimit);
  plotter_->SetUporXVerh(kLevelLimit);
  plotter_->SetUporYNis(-kLevelLimit);
  plotter_->SetUporYVerh(kLevelLimit);
  plotter_->SetFixedTime(true);
  plotter_->SetAutoMX(false);
  plotter_->SetTypeCoord(view_ == View::kSpace ? kSpaceXYT : kPlaneXY);
  plotter_->SetSquareScale(state_.square_scale);
}

QLineEdit* NyquistWindow::AddFrequencyBox(const QString& name, const QString& label) {
  auto* box = new QLineEdit;
  box->setObjectName(name);
  box->setMaxLength(kLongestText);
  box->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
  box->setMinimumWidth(fontMetrics().horizontalAdvance(" 500000.00 "));
  box->installEventFilter(this);
  activex::RestrictToNumber(box, activex::Sign::kPositive);

  auto* row = new QWidget;
  auto* layout = new QHBoxLayout(row);
  layout->setContentsMargins({});
  layout->addWidget(new QLabel(label));
  layout->addWidget(box, 1);
  AddControl(row);
  return box;
}

void NyquistWindow::AddSquareScaleButton() {
  square_scale_ = AddButton("square_scale", "Кв. масш.", [this] {
    state_.square_scale = plotter_->SquareScale() != 1;
    plotter_->SetSquareScale(state_.square_scale);
    square_scale_->setChecked(state_.square_scale);
  });
  square_scale_->setCheckable(true);
  square_scale_->setChecked(state_.square_scale);
}

void NyquistWindow::ShowBand() {
  const NyquistBand& band = state_.band();
  from_->setText(FrequencyText(band.from_hz));
  to_->setText(FrequencyText(band.to_hz));
  plotter_->SetNumPoints(band.line_count);
  // The chart's places end at the upper limit. The typed band may end anywhere between two lines.
  plotter_->SetUporZNis(static_cast<float>(band.FrequencyOf(-1)));
  plotter_->SetUporZVerh(static_cast<float>(band.FrequencyOf(band.line_count - 1)));
  plotter_->SetMathLZ(static_cast<float>(band.from_hz));
  plotter_->SetMathDZ(static_cast<float>(band.to_hz - band.from_hz));
  DrawBand();
}

void NyquistWindow::DrawBand() {
  const auto band_of = [&band = state_.band()](std::span<const float> curve) {
    const std::span<const float> lines = band.Cut(curve);
    std::vector<float> values(lines.begin(), lines.end());
    values.resize(band.line_count, NAN);
    return values;
  };
  if (!real_.empty()) plotter_->PutXYPoints(band_of(real_), band_of(imaginary_));
}

void NyquistWindow::ApplyBand() {
  const BandScale& scale = state_.scale();
  const double from_hz = FrequencyIn(from_);
  const double to_hz = FrequencyIn(to_);
  if (Complain(from_, scale.FaultOfStart(from_hz)) || Complain(to_, scale.FaultOfEnd(to_hz, from_hz))) return;
  state_.SetBand(scale.Band(from_hz, to_hz));
}

double NyquistWindow::FrequencyIn(const QLineEdit* box) const {
  const NyquistBand& shown = state_.band();
  return frame::TypedNumber(*box).value_or(box == from_ ? shown.from_hz : shown.to_hz);
}

void NyquistWindow::CheckLeftBox(QLineEdit* box) {
  if (!IsOpen() || complaining_) return;
  const BandScale& scale = state_.scale();
  Complain(box, box == from_ ? scale.FaultOfStart(FrequencyIn(box)) : scale.FaultOfEnd(FrequencyIn(box)));
}

bool NyquistWindow::Complain(QLineEdit* box, const std::optional<QString>& fault) {
  if (!fault) return false;
  const QScopedValueRollback complaining(complaining_, true);
  QMessageBox::warning(this, info().title, *fault);
  box->setFocus();
  return true;
}

}  // namespace qelora::crossspec
