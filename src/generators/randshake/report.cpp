#include "generators/randshake/report.h"

#include <QCheckBox>
#include <QLabel>
#include <algorithm>
#include <cmath>

#include "dsp/statistics.h"
#include "frame/controls.h"
#include "generators/randshake/density_chart.h"

namespace qelora::randshake {
namespace {

constexpr char kTestType[] = "Тип испытаний: широкополосная случайная вибрация";
constexpr char kTableTitle[] = "Широкополосная случайная вибрация. ";
constexpr int kReportProfileCurves = 3;

QString TimesLine(const shaker::TestFacts& facts) {
  return facts.TotalTimeText() + ' ' + facts.ElapsedTimeText();
}

}  // namespace

std::span<const float> RandomResults::Density(std::size_t row) const {
  return row < latest.averaged.size() ? latest.averaged[row] : std::span<const float>();
}

shaker::RecorderStyle RandomRecorderStyle() {
  return {.file_prefix = "rsxautolog",
          .level_suffix = "(скз)",
          .relative_time_format = "Время %7.1f с",
          .follow_margin = 8,
          .counts_points = true,
          .table_lines = [](const shaker::TestFacts& facts) -> QStringList {
            return {kTableTitle + facts.project, TimesLine(facts)};
          },
          .document_lines = [](const shaker::TestFacts& facts) -> QStringList {
            return {kTestType, facts.project, TimesLine(facts)};
          }};
}

CRSXReport::CRSXReport(const shaker::TestSource& source, const RandomResults& results, QWidget* parent)
    : ResultWindow(source, "rsxreport", std::chrono::milliseconds(500), parent),
      results_(results),
      relative_(frame::Named(new QCheckBox("Расчёт относительно контрольного канала"), "relative_levels")) {
  AddAboveLegend(relative_);
  for (const char* name : {"device", "shaker_name", "test_type", "frequencies", "rms", "total", "elapsed", "date"}) {
    lines_.push_back(AddTextLine(name));
  }
  SetUpDensityChart(chart(), kCoarseFrequencyFormat);
  connect(relative_, &QCheckBox::toggled, this, &CRSXReport::Refresh);
}

void CRSXReport::Rebuild() {
  const Target& target = results_.target;
  ShowBand(chart(), target, results_.profile, kReportProfileCurves + static_cast<int>(legend().Entries().size()));
  shown_extra_ = {};
  DrawTolerances(chart(), 0, target.Band(target.curves.upper), target.Band(target.curves.lower));
  DrawTarget(chart(), 2, target.Band(target.curves.density));
}

void CRSXReport::Refresh() {
  const bool is_relative = relative_->isChecked();
  const double profile_top = results_.target.preview.highest;
  shaker::ExtraHeight extra;
  for (int index = kReportProfileCurves; const auto& [row, item] : legend().Entries()) {
    const std::vector<float> curve = item->IsTicked() ? ChannelCurve(row) : std::vector<float>();
    extra.Include(curve, is_relative ? 0 : static_cast<float>(profile_top));
    shaker::DrawCurve(chart(), index++, {shaker::ReadOutFormat(item->Label(), "%0.6f"), item->CurveColor(), 1}, curve);
  }
  // By whole octaves, since a running test's peaks keep changing, and each fit takes the user's zoom back.
  if (!is_relative && extra.top > 0) extra = {profile_top, std::exp2(std::ceil(std::log2(extra.top)))};
  if (extra.Exceeds(shown_extra_)) {
    shown_extra_ = extra;
    FitHeight(chart(), results_.target, results_.profile, extra);
  }
  LimitZoom(chart(), results_.profile.points, [](double highest, bool) { return std::max(10'000 * highest, 1000.0); });

  const shaker::TestFacts facts = Facts();
  setWindowTitle(facts.ReportTitle());
  const Preview& preview = results_.target.preview;
  const QStringList texts{facts.DeviceText(),
                          facts.ShakerText(),
                          kTestType,
                          QString::asprintf("Диапазон частот: %.1f - %.1f Гц", preview.first_hz, preview.last_hz),
                          QString::asprintf("Интегральный уровень %.3f g", preview.rms_g),
                          facts.TotalTimeText(),
                          facts.ElapsedTimeText(),
                          shaker::MomentText(results_.last_running)};
  for (int index = 0; QLabel * line : lines_) line->setText(texts[index++]);
}

void CRSXReport::WriteTable(formats::DtuWriter& table) const {
  const shaker::TestFacts facts = Facts();
  for (const QString& line : {kTableTitle + facts.ReportTitle(), LevelText(), RangeText(), TimesLine(facts),
                              facts.EquipmentLine() + shaker::MomentText(QDateTime::currentDateTime())}) {
    table.AddLine(line);
  }

  // The window is in the units of the chart's scales, which the user may have changed.
  const formats::DtuGraphHeader view = chart().DtuHeader();
  formats::DtuReportHeader header{.narrowspec = 1,
                                  .type_x_axis = view.type_x_axis,
                                  .type_y_axis = view.type_y_axis,
                                  .type_line = 0,
                                  .window = view.window,
                                  .curves = {{0, kToleranceColor}, {1, kToleranceColor}, {2, kTargetColor}}};
  QString names = "Частота\tДопуск (+)\tДопуск (-)\tПрофиль";
  QString units = "Гц\tg^2/Гц\tg^2/Гц\tg^2/Гц";
  std::vector<std::vector<float>> columns;
  for (const auto& [row, item] : legend().TickedEntries()) {
    header.curves.push_back({static_cast<int>(header.curves.size()), item->CurveColor(), 2});
    names += '\t' + item->Label();
    units += relative_->isChecked() ? "\t " : "\tg^2/Гц";
    columns.push_back(ChannelCurve(row));
  }
  table.AddHeader(header);
  table.AddLine(names);
  table.AddLine(units);

  const Target& target = results_.target;
  const float floor = Floor();
  for (int line = target.first_line; line < target.last_line; ++line) {
    QStringList cells{table.Cell(line * target.spacing_hz, u"%f")};
    for (const std::vector<float>* curve : {&target.curves.upper, &target.curves.lower, &target.curves.density}) {
      cells << table.Cell(target.curves.density[line] < floor ? floor : (*curve)[line], u"%.6e");
    }
    for (const std::vector<float>& column : columns) {
      cells << table.Cell(column.empty() ? 0 : column[line - target.first_line], u"%.6e");
    }
    table.AddLine(cells.join('\t'));
  }
}

QStringList CRSXReport::TitleLines() const {
  const shaker::TestFacts facts = Facts();
  return {kTestType,
          facts.ReportTitle(),
          LevelText(),
          RangeText(),
          facts.TotalTimeText(),
          facts.ElapsedTimeText(),
          facts.EquipmentText(),
          shaker::MomentText(QDateTime::currentDateTime())};
}

std::vector<float> CRSXReport::ChannelCurve(std::size_t row) const {
  const std::span<const float> density = results_.target.Band(results_.Density(row));
  std::vector<float> curve(density.begin(), density.end());
  if (curve.empty() || !relative_->isChecked()) return curve;

  const std::vector<shaker::CHANNELINFO> rows = source().ResultRows();
  std::size_t control_row = 0;
  for (std::size_t index = 0; index < rows.size(); ++index) {
    if (rows[index].role >= shaker::Role::kControl) control_row = index;
  }
  const std::span<const float> control = results_.target.Band(results_.Density(control_row));
  for (std::size_t line = 0; line < control.size(); ++line) {
    curve[line] = control[line] > 0 ? std::sqrt(curve[line] / control[line]) : 0;
  }
  return curve;
}

float CRSXReport::Floor() const {
  std::vector<float> minima;
  for (const std::vector<float>& density : results_.latest.averaged) {
    if (!density.empty()) minima.push_back(dsp::MinMax(density).min);
  }
  return std::min(dsp::MinMax(minima).min, 1e6f);
}

shaker::TestFacts CRSXReport::Facts() const {
  shaker::TestFacts facts = source().Facts();
  facts.total_s = TotalTime(results_.profile.stages);
  facts.elapsed_s = results_.latest.status.elapsed_s;
  return facts;
}

QString CRSXReport::LevelText() const {
  const RandomStatus& status = results_.latest.status;
  return QString::asprintf("Требуемое СКЗ: %.3f g. Реальное СКЗ: %.3f g. Уровень: %.1f%% (%.1f дБ)", status.required_g,
                           status.control_g, 100 * status.level, LevelDecibels(status.level));
}

QString CRSXReport::RangeText() const {
  const Target& target = results_.target;
  return QString::asprintf("Частотный диапазон: от %.1f Гц до %.1f Гц. Количество полос: %d. Разрешение: %.3f Гц.",
                           target.preview.first_hz, target.preview.last_hz, results_.profile.lines, target.spacing_hz);
}

}  // namespace qelora::randshake
