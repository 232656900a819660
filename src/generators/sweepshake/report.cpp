#include "generators/sweepshake/report.h"

#include <QCheckBox>
#include <QLabel>
#include <algorithm>
#include <cmath>

#include "frame/controls.h"
#include "generators/sweepshake/profile_chart.h"

namespace qelora::sweepshake {
namespace {

constexpr char kDocumentTitle[] = "Cинусоидальная вибрация по диапазону.";
constexpr char kTableTitle[] = "Синусоидальная вибрация по диапазону. ";
constexpr shaker::Color kTransferColor = 0x3C1414;
constexpr int kTransferCurve = kProfileCurveCount;

}  // namespace

shaker::RecorderStyle SweepRecorderStyle() {
  return {.file_prefix = "sweeptest_autolog",
          .has_frequency = true,
          .level_suffix = "(ампл.)",
          .relative_time_format = "Время %.0f с",
          .follow_margin = 80,
          .table_lines = [](const shaker::TestFacts& facts) -> QStringList {
            return {kTableTitle + facts.project, facts.ElapsedTimeText()};
          },
          .document_lines = [](const shaker::TestFacts& facts) -> QStringList {
            return {kDocumentTitle, facts.project, facts.TotalTimeText(), facts.ElapsedTimeText()};
          }};
}

CSweepReport::CSweepReport(const shaker::TestSource& source, const SweepResults& results, QWidget* parent)
    : ResultWindow(source, "sweeptest", std::chrono::milliseconds(500), parent),
      results_(results),
      transfer_(new shaker::CLegendItem("Передаточная характеристика", kTransferColor)),
      relative_(frame::Named(new QCheckBox("Расчёт относительно контрольного канала"), "relative_levels")) {
  for (const char* name :
       {"device", "shaker_name", "test_type", "frequencies", "amplitudes", "total", "elapsed", "date"}) {
    lines_.push_back(AddTextLine(name));
  }
  AddAboveLegend(transfer_);
  AddBelowLegend(relative_);
  SetUpFrequencyChart(chart());
  connect(transfer_, &shaker::CLegendItem::Changed, this, &CSweepReport::Refresh);
  connect(relative_, &QCheckBox::toggled, this, &CSweepReport::Refresh);
}

void CSweepReport::Rebuild() {
  chart().SetTypeXAxis(1);
  chart().SetTypeYAxis(1);
  DrawProfile(chart(), ProfileCurves(results_.profile, Quantity::kAcceleration), Quantity::kAcceleration,
              1 + static_cast<int>(legend().Entries().size()));
  FitHeight({});
}

void CSweepReport::FitHeight(const shaker::ExtraHeight& extra) {
  shown_extra_ = extra;
  const Ranges ranges = ProfileRanges();
  if (!(ranges.lowest_g > 0)) return;
  double bottom = 0.3 * ranges.lowest_g;
  double top = ranges.lowest_g == ranges.highest_g ? 12 * bottom : 2.5 * ranges.highest_g;
  if (extra.top > 0) {
    bottom = std::min(bottom, 0.8 * extra.bottom);
    top = std::max(top, 1.25 * extra.top);
  }
  chart().ShowY(bottom, top);
}

void CSweepReport::Refresh() {
  shaker::ExtraHeight extra;
  const std::span<const float> transfer = results_.curves.Transfer();
  if (transfer_->IsTicked()) extra.Include(transfer, kUnknown);
  shaker::DrawCurve(chart(), kTransferCurve,
                    {"Передаточная функция %0.2f", transfer_->CurveColor(), 2, transfer_->IsTicked()}, transfer);
  for (int index = kTransferCurve + 1; const auto& [row, item] : legend().Entries()) {
    const Curve curve = item->IsTicked() ? ChannelCurve(row) : Curve();
    extra.Include(curve, kUnknown);
    shaker::DrawCurve(chart(), index++, {shaker::ReadOutFormat(item->Label(), "%0.2f"), item->CurveColor()}, curve);
  }
  if (extra.Exceeds(shown_extra_)) FitHeight(extra);

  const shaker::TestFacts facts = source().Facts();
  setWindowTitle(facts.ReportTitle());
  const auto [lowest_hz, highest_hz, lowest_g, highest_g] = ProfileRanges();
  const QStringList texts{facts.DeviceText(),
                          facts.ShakerText(),
                          "Тип испытаний: синусоидальная вибрация",
                          QString::asprintf("Диапазон частот: %.1f - %.1f Гц", lowest_hz, highest_hz),
                          QString("Диапазон амплитуд: %1 - %2 g")
                              .arg(shaker::AccelerationText(lowest_g), shaker::AccelerationText(highest_g)),
                          facts.TotalTimeText(),
                          facts.ElapsedTimeText(),
                          shaker::MomentText(results_.last_running)};
  for (std::size_t index = 0; index < lines_.size(); ++index) lines_[index]->setText(texts[index]);
}

void CSweepReport::WriteTable(formats::DtuWriter& table) const {
  const shaker::TestFacts facts = source().Facts();
  table.AddLine(kTableTitle + facts.project);
  table.AddLine(FrequencyRangeText() + ". " + AmplitudeRangeText());
  table.AddLine(facts.TotalTimeText() + ' ' + facts.ElapsedTimeText());
  table.AddLine(facts.EquipmentLine());
  table.AddLine(shaker::MomentText(QDateTime::currentDateTime()));

  const ProfileCurves profile(results_.profile, Quantity::kAcceleration);
  std::vector<Curve> columns{profile.limits[0], profile.limits[1], profile.level, profile.limits[2], profile.limits[3]};
  // The window is in the units of the chart's scales, which the user may have changed.
  const formats::DtuGraphHeader view = chart().DtuHeader();
  formats::DtuReportHeader header{
      .narrowspec = 1,
      .type_x_axis = view.type_x_axis,
      .type_y_axis = view.type_y_axis,
      .window = view.window,
      .curves = {{0, 0x0000FF}, {1, 0xA0D296}, {2, 0xDCAAA0}, {3, 0xA0D296}, {4, 0x0000FF}}};
  QString names = "Частота\tМакс.Крит.\tМакс.Норм.\tПрофиль\tМин.Норм.\tМин.Крит.";
  QString units = "Гц\tg\tg\tg\tg\tg";
  const auto add_column = [&](Curve values, const QString& name, const QString& unit, shaker::Color color, int width) {
    header.curves.push_back({static_cast<int>(columns.size()), color, width});
    values.resize(kGridPoints);
    columns.push_back(std::move(values));
    names += '\t' + name;
    units += '\t' + unit;
  };
  const bool is_relative = relative_->isChecked();
  for (const auto& [row, item] : legend().TickedEntries()) {
    add_column(ChannelCurve(row), item->Label() + (is_relative ? "(отн.)" : "(ампл.)"), is_relative ? " " : "g",
               item->CurveColor(), 2);
  }
  const std::span<const float> transfer = results_.curves.Transfer();
  if (transfer_->IsTicked()) add_column({transfer.begin(), transfer.end()}, "Передаточная х-ка", " ", 0, 1);

  table.AddHeader(header);
  table.AddLine(names);
  table.AddLine(units);
  for (int point = 0; point < kGridPoints; ++point) {
    QString line = table.Cell(profile.grid.At(point), u"%f");
    for (const Curve& column : columns) line += '\t' + table.Cell(column[point], u"%f");
    table.AddLine(line);
  }
}

QStringList CSweepReport::TitleLines() const {
  const shaker::TestFacts facts = source().Facts();
  return {kDocumentTitle,        facts.project,
          FrequencyRangeText(),  AmplitudeRangeText(),
          facts.TotalTimeText(), facts.ElapsedTimeText(),
          facts.EquipmentText(), shaker::MomentText(QDateTime::currentDateTime())};
}

CSweepReport::Ranges CSweepReport::ProfileRanges() const {
  const Bands& bands = results_.profile.bands;
  if (bands.empty()) return {};
  const FrequencyRange range(bands);
  const auto [weakest, strongest] = std::ranges::minmax(bands, {}, &SweepProfileBand::amplitude_g);
  const double scale = results_.profile.level_percent / 100;
  return {range.lowest_hz, range.highest_hz, scale * weakest.amplitude_g, scale * strongest.amplitude_g};
}

QString CSweepReport::FrequencyRangeText() const {
  const Ranges ranges = ProfileRanges();
  return QString::asprintf("Частотный диапазон - от %.2fГц до %.2fГц", ranges.lowest_hz, ranges.highest_hz);
}

QString CSweepReport::AmplitudeRangeText() const {
  const Ranges ranges = ProfileRanges();
  return QString::asprintf("Амплитудный диапазон - от %.2fg до %.2fg", ranges.lowest_g, ranges.highest_g);
}

Curve CSweepReport::ChannelCurve(std::size_t row) const {
  const std::span<const float> level = results_.curves.Level(row);
  return relative_->isChecked() ? results_.curves.RelativeLevel(row) : Curve(level.begin(), level.end());
}

}  // namespace qelora::sweepshake
