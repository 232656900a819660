#include "analysis/windows/function_window.h"

#include <QCheckBox>
#include <QPushButton>
#include <algorithm>
#include <map>

#include "analysis/common/readout_texts.h"
#include "analysis/windows/chart_setup.h"
#include "analysis/windows/window_files.h"
#include "frame/dialog_qel.h"

namespace qelora::analysis {
namespace {

/// The chart's usual grid is yellow, on which the olive curves would be lost.
constexpr activex::OleColor kGreyGrid = 0xC8C8C8;

struct FunctionStyle {
  const char* name;
  const char* level_format = "Уровень %7.2f";
  bool has_unit = false;
  activex::OleColor curve = 0;
  activex::OleColor cursor = 0;
};

const FunctionStyle& StyleOf(Quantity quantity) {
  static const std::map<Quantity, FunctionStyle> kStyles{
      {Quantity::kLevel, {"Модуль взаимного спектра"}},
      {Quantity::kReal, {"Действительная часть", "Уровень %7.2f", true, 0x7F7F00, 0x0000FF}},
      {Quantity::kImaginary, {"Мнимая часть", "Уровень %7.2f", true, 0x7F7F00, 0x0000FF}},
      {Quantity::kPhase, {"Фаза", "Фаза %7.2f град", false, 0x7F007F, 0x00FF00}},
      {Quantity::kCoherence, {"Коэффициент когерентности", "Коэффициент %7.2f", false, 0x007F7F, 0xFF0000}},
      {Quantity::kResponse, {"Переходная характеристика", "Коэффициент %7.2f", false, 0x007F7F, 0xFF0000}},
      {Quantity::kCepstrum, {"Кепстр", "уровень %7.3f", true}},
  };
  return kStyles.at(quantity);
}

}  // namespace

QString NameOf(Quantity quantity) {
  return StyleOf(quantity).name;
}

FunctionWindow::FunctionWindow(WindowContext& context, Quantity quantity)
    : ChildWindow(context), quantity_(quantity), chart_(IsCepstrum() ? MakeBarChart() : MakeChart()) {
  SetView(chart_);
  if (IsCepstrum()) {
    SetUpCepstrum();
  } else {
    SetUpCrossFunction();
  }
}

void FunctionWindow::SetUpCepstrum() {
  chart_->FormatX("Время %8.4fмс");
  AddStartAndStop();
  AddButton("save", "Запись", [this] {
    if (cepstrum_.empty()) return host().ShowError(kNothingToSaveText);
    SaveAs(CurveDialog(info()), [this](const QString& path) { return WriteCepstrum(path, info(), cepstrum_); });
  });
}

void FunctionWindow::SetUpCrossFunction() {
  const bool has_lines = context().analyser == Analyser::kCrossspec;
  chart_->FormatX(has_lines ? "Частота %7.2f Гц" : "Частота %7.2fГц");
  chart_->SetClrGrd(kGreyGrid);
  chart_->SetClrGrf(StyleOf(quantity_).curve);
  chart_->SetClrCrs(StyleOf(quantity_).cursor);
  chart_->SetTypeGrf(static_cast<int>(glchart::FillBase::kZero));
  chart_->SetNarrowspec(has_lines && (quantity_ == Quantity::kCoherence || quantity_ == Quantity::kResponse));
  if (!has_lines) chart_->SetLog(1);
  AddExitButton();
  if (has_lines && quantity_ == Quantity::kCoherence) {
    auto* own_noise = new QCheckBox("Собственные\nшумы");
    own_noise->setObjectName("own_noise");
    connect(own_noise, &QCheckBox::toggled, this, [this](bool on) {
      shows_own_noise_ = on;
      Retitle();
      ChooseLevels();
      emit OwnNoiseToggled(on);
    });
    AddControl(own_noise);
  }
}

void FunctionWindow::Retitle() {
  const FunctionStyle& style = StyleOf(quantity_);
  setWindowTitle(Caption(style.name));
  chart_->Formatxy(windowTitle());
  if (shows_own_noise_) {
    chart_->FormatY("Уровень " + LinearLevelFormat("(" + Unit() + ")^0.5"));
  } else if (style.has_unit) {
    chart_->FormatY(LevelReadout(style.level_format, IsCepstrum() || info().decibels, Unit()));
  } else {
    chart_->FormatY(style.level_format);
  }
}

void FunctionWindow::Reset() {
  glchart::CGlchartCtrl& main_chart = context().main_chart;
  if (IsCepstrum()) {
    ResetCepstrumAxis();
  } else {
    SetXAxis(*chart_, info().Points(), WholeSpectrum(info(), main_chart), FrequenciesInView(main_chart));
    LabelBands(*chart_, info());
  }
  if (std::exchange(scaled_for_, Unit()) != Unit()) ChooseLevels();
}

void FunctionWindow::ChooseLevels() {
  SetLevels(*chart_, FirstLevels(quantity_, context().main_chart));
  awaits_levels_ = !IsCepstrum();
}

void FunctionWindow::ResetCepstrumAxis() {
  const int points = std::max(info().Points() / 2, 1);
  const Range milliseconds{0, 1000 * points * CepstrumStep(info())};
  SetXAxis(*chart_, points, milliseconds, milliseconds);
  cepstrum_.clear();
}

void FunctionWindow::Feed(std::span<const float> values) {
  constexpr double kHeadroom = 1.1;
  chart_->Paint(values);
  // Only now the main chart has been fitted to the levels of a new measurement.
  if (std::exchange(awaits_levels_, false)) {
    chart_->SetUporDelta(context().main_chart.UporDelta());
    // The line at 0 Hz is not integrated.
    SetLevels(*chart_, shows_own_noise_ ? Range{0, kHeadroom * std::ranges::max(values.subspan(1))}
                                        : FirstLevels(quantity_, context().main_chart));
  }
  if (!IsCepstrum()) return;
  // The main chart's levels say nothing of those of a cepstrum.
  if (cepstrum_.empty()) chart_->AutoScaleY();
  cepstrum_.assign(values.begin(), values.end());
}

}  // namespace qelora::analysis
