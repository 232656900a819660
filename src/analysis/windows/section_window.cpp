#include "analysis/windows/section_window.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "activex/grid/grid_ctrl.h"
#include "activex/spectrogram/spectrogram_view.h"
#include "analysis/common/readout_texts.h"
#include "analysis/windows/chart_setup.h"
#include "analysis/windows/function_window.h"
#include "frame/controls.h"
#include "frame/dialog_qel.h"
#include "platform/numbers.h"

namespace qelora::analysis {

struct SectionStyle {
  /// Formats the time of the row, or the frequency of the column.
  const char* caption;
  const char* x_format;
  const char* level_format;
  bool fits_levels;
};

namespace {

const SectionStyle& StyleOf(Analyser analyser, SectionAxis axis) {
  using enum Analyser;
  using enum SectionAxis;
  // narrowspec names a section after what is held fixed, the others after what runs along it.
  static const std::map<std::pair<Analyser, SectionAxis>, SectionStyle> kStyles{
      {{kNarrowspec, kFrequency},
       {"Спектрограмма - Сечение по времени на %7.2fс", "Частота=%7.2fГц", "Уровень = %7.2f ", false}},
      {{kNarrowspec, kTime},
       {"Спектрограмма - Сечение по частоте на %7.2fГц", "Время=%7.2fс", "Уровень = %7.2f ", false}},
      {{kOctavespec, kFrequency},
       {"Спектрограмма - Сечение по частоте на %7.2f сек.", "Частота %7.2f Гц", "Уровень %7.3f", true}},
      {{kOctavespec, kTime},
       {"Спектрограмма - Сечение по времени на %7.2f Гц", "Время %7.2fс", "Уровень %7.3f", false}},
      {{kCrossoctave, kFrequency}, {"Сечение по частоте на %7.2fс", "Частота %7.2fГц", "Уровень %7.2f", true}},
      {{kCrossoctave, kTime}, {"Сечение по времени на %7.2fГц", "Время %7.2fс", "Уровень %7.2f", true}},
  };
  return kStyles.at({analyser, axis});
}

QString ShortNameOf(Quantity quantity) {
  if (quantity == Quantity::kLevel) return "Модуль";
  return quantity == Quantity::kReal ? "Действ. часть" : NameOf(quantity);
}

grid::CGridCtrl* MakeGrid() {
  constexpr int kStraightLines = 2;
  auto* grid = new grid::CGridCtrl;
  frame::ApplyGraphColors(grid);
  grid->SetTypeAbs(0);
  grid->SetTypeLine(kStraightLines);
  grid->SetMakeUpor(0);
  return grid;
}

}  // namespace

SectionWindow::SectionWindow(WindowContext& context, const activex::SpectrogramView& source, SectionAxis axis,
                             Quantity quantity)
    : ChildWindow(context), style_(StyleOf(context.analyser, axis)), source_(source), axis_(axis), quantity_(quantity) {
  if (context.analyser == Analyser::kNarrowspec) {
    chart_ = MakeGrid();
  } else if (context.analyser == Analyser::kCrossoctave && OverTime()) {
    chart_ = MakeChart();
  } else {
    chart_ = MakeBarChart();
  }
  std::visit([this](QWidget* chart) { SetView(chart); }, chart_);
  if (context.analyser != Analyser::kCrossoctave) {
    AddButton("save", "Запись", [this] { Save(); });
  }
  AddExitButton();
}

void SectionWindow::Retitle() {
  const bool is_cross = context().analyser == Analyser::kCrossoctave;
  const double place =
      OverTime() ? info().FrequencyOf(source_.CursorColumn()) : source_.CursorRow() * source_.RowStep();
  setWindowTitle((is_cross ? ShortNameOf(quantity_) + " - " : "") +
                 platform::FormatNumber(QString(style_.caption), place));
  const QString unit = is_cross ? ShortUnit(info(), quantity_) : info().unit;
  std::visit(
      [&](auto* chart) {
        chart->Formatxy(windowTitle());
        chart->FormatX(style_.x_format);
        chart->FormatY(LevelReadout(style_.level_format, info().decibels, unit));
      },
      chart_);
}

void SectionWindow::Reset() {
  const Range whole = OverTime() ? Range{0, Points() * source_.RowStep()} : WholeSpectrum(info(), context().main_chart);
  const double step = whole.span / Points();
  const Range in_view = OverTime() ? whole : Range{source_.XStart() - step / 2, source_.XSpan() + step};
  std::visit(
      [&](auto* chart) {
        SetXAxis(*chart, Points(), whole, in_view);
        SetLevels(*chart, {source_.LevelLow(), source_.LevelSpan()});
        chart->SetClrFon(source_.BackColor());
      },
      chart_);
  if (auto* const* chart = std::get_if<glchart::CGlchartCtrl*>(&chart_); chart && !OverTime()) {
    LabelBands(**chart, info());
  }
}

void SectionWindow::Refresh() {
  Retitle();
  std::visit(
      [this](auto* chart) {
        chart->Paint(Cut());
        if (style_.fits_levels) chart->AutoScaleY();
      },
      chart_);
}

void SectionWindow::FollowCursor() {
  Refresh();
  std::visit([this](auto* chart) { chart->SetPx(OverTime() ? source_.CursorRow() : source_.CursorColumn()); }, chart_);
}

int SectionWindow::Points() const {
  return OverTime() ? source_.Rows() : source_.Columns();
}

std::vector<float> SectionWindow::Cut() const {
  std::vector<float> levels(Points());
  for (int point = 0; point < std::ssize(levels); ++point) {
    levels[point] = OverTime() ? source_.Cell(source_.CursorColumn(), point) : source_.Cell(point, source_.CursorRow());
  }
  return levels;
}

void SectionWindow::Save() {
  if (std::ranges::all_of(Cut(), [](float level) { return std::isnan(level); })) {
    return host().ShowError(kNothingToSaveText);
  }
  SaveAs(SectionDialog(info(), axis_),
         [this](const QString& path) { return WriteSection(path, info(), axis_, Cut()); });
}

}  // namespace qelora::analysis
