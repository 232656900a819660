#include "generators/shockburst/report.h"

#include "generators/shockburst/burst.h"

namespace qelora::shockburst {
namespace {

constexpr shaker::Color kEnvelopeColor = 0x40C040;
constexpr shaker::Color kBurstColor = 0x2020C0;
constexpr shaker::Color kTargetColor = 0x008880;
constexpr shaker::Color kTargetToleranceColor = 0x0000FF;
constexpr float kThreeDecibels = 1.412537f;

QStringList TableHead(const shaker::Series& series, const QString& title) {
  const shaker::SeriesFacts& facts = series.facts;
  return {facts.test_type + ". " + title, facts.AmplitudeText() + facts.CountText(series.results.status.shocks_done),
          facts.duration_text + facts.edges_text};
}

}  // namespace

shaker::ShockListStyle ListStyle() {
  return {.caption = "Таблица зафиксированных ударов",
          .file_prefix = "qbautolog",
          .before_project = "Отчёт по проекту - ",
          .blank_paragraphs = 2,
          .table_lines = TableHead};
}

RequiredBurst::RequiredBurst(const BURSTPROFILE& tested, double rate_hz)
    : profile(tested),
      upper(BuildTrapezoidPeriod(tested, rate_hz, tested.amplitude)),
      lower(BuildTrapezoidPeriod(tested, rate_hz, -tested.amplitude)) {}

void RequiredBurst::SetUpChart(glchart::CGlchartCtrl& chart, const QString& unit) const {
  const double height = 1.2 * profile.amplitude;
  shaker::TimeView{"Время %.3f мс", upper.size(), 0, profile.period_ms, -height, height}.ApplyTo(chart, 3, unit);
}

void RequiredBurst::Draw(glchart::CGlchartCtrl& chart, std::span<const float> record, const QString& unit) const {
  const auto format = [&](const QString& name) { return shaker::ReadOutFormat(name, "%.6f", unit); };
  shaker::DrawCurve(chart, 0, {format("Форма (-)"), kEnvelopeColor, 1}, lower);
  shaker::DrawCurve(chart, 1, {format("Форма (+)"), kEnvelopeColor, 1}, upper);
  shaker::DrawCurve(chart, 2, {format("Виброудар"), kBurstColor, 2}, record);
}

CReport::CReport(const shaker::TestSource& source, const shaker::Series& series, const RequiredBurst& required,
                 QWidget* parent)
    : SeriesReport({.file_prefix = "shockburst"}, source, series, parent), required_(required) {}

void CReport::Rebuild() {
  setWindowTitle(facts().test.ReportTitle());
  required_.SetUpChart(chart(), facts().unit);
}

QStringList CReport::Draw() {
  required_.Draw(chart(), results().control.last, facts().unit);
  return FactLines();
}

void CReport::WriteTable(formats::DtuWriter& table) const {
  for (const QString& line : TableHead(series(), facts().test.ReportTitle())) table.AddLine(line);
  table.AddLine(facts().EquipmentText() + ' ');
  table.AddLine(shaker::MomentText(facts().moment));
  AddKeys(table, {{0, kEnvelopeColor, 1}, {1, kEnvelopeColor, 1}, {2, kBurstColor, 2}});
  table.AddLine("Время\tДопуск (+)\tДопуск (-)\tУдар");
  table.AddLine(QString("мс\t%1\t%1\t%1").arg(facts().unit));
  AddRows(table, 0, required_.upper.size(), u"%f", u"%f", {required_.upper, required_.lower, results().control.last});
}

CShockburstResponse::CShockburstResponse(const shaker::TestSource& source, const shaker::Series& series,
                                         const RequiredBurst& required, QWidget* parent)
    : SpectrumWindow({.file_prefix = "qbshockresponse",
                      .x_format = "Частота %.6f Гц",
                      .value_format = "%f",
                      .last_shock = "Спектр"},
                     source, series, parent),
      profile_(required.profile) {}

std::vector<CShockburstResponse::Curve> CShockburstResponse::Curves() const {
  if (!HasTarget()) return {MeasuredCurve()};
  const std::vector<SRSPOINT> points = UsablePoints(profile_);
  const auto target = [&](float factor) {
    std::vector<float> values = results().spectra.frequencies_hz;
    for (float& value : values) value = factor * SrsTarget(points, value);
    return values;
  };
  return {MeasuredCurve(),
          {"Профиль", kTargetColor, 1, target(1)},
          {"Допуск (+)", kTargetToleranceColor, 1, target(kThreeDecibels)},
          {"Допуск (-)", kTargetToleranceColor, 1, target(1 / kThreeDecibels)}};
}

CShockburstResponse::Extent CShockburstResponse::View() const {
  std::vector<SRSPOINT> points = UsablePoints(profile_);
  std::erase_if(points, [](const SRSPOINT& point) { return point.acceleration == 0; });
  if (!HasTarget() || points.empty()) return ExtentOf(results().spectra.last);
  const auto [lowest, highest] = std::ranges::minmax(points, {}, &SRSPOINT::frequency_hz);
  const auto [weakest, strongest] = std::ranges::minmax(points, {}, &SRSPOINT::acceleration);
  return {lowest.frequency_hz, highest.frequency_hz, weakest.acceleration, strongest.acceleration};
}

QStringList CShockburstResponse::TableTitle() const {
  return {facts().test_type + AveragedText(), Caption() + '.'};
}

QStringList CShockburstResponse::TableCaptions() const {
  const QString unit = '\t' + facts().unit;
  if (!HasTarget()) return {"Частота\tСпектр", "Гц" + unit};
  return {"Частота\tСпектр\tПрофиль\tДопуск (+)\tДопуск (-)", "Гц" + unit.repeated(4)};
}

}  // namespace qelora::shockburst
