#include "generators/common/recorder.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QPushButton>
#include <algorithm>
#include <limits>
#include <utility>

#include "frame/controls.h"
#include "platform/ole_date.h"

namespace qelora::shaker {
namespace {

constexpr std::size_t kLastPoints = 100;
constexpr Color kFrequencyColumnColor = 0x202020;
constexpr double kSecondInDays = 1.0 / 86'400;

/// `size` values from `first` on. Beyond those that there are, each is `step` above the one before.
template <typename Value>
std::vector<Value> Extended(std::span<const Value> values, std::size_t first, std::size_t size, Value start,
                            Value step) {
  std::vector<Value> part(values.begin() + std::min(first, values.size()), values.end());
  while (part.size() < size) part.push_back(part.empty() ? start : part.back() + step);
  return part;
}

}  // namespace

CMultiAutolog::CMultiAutolog(const RecorderStyle& style, const TestSource& source, const Recording& recording,
                             QWidget* parent)
    : ResultWindow(source, style.file_prefix, std::chrono::seconds(1), parent),
      style_(style),
      recording_(recording),
      relative_(frame::Named(new QCheckBox("Относительные координаты"), "relative_time")),
      last_points_(frame::Named(new QPushButton("100 секунд"), "last_points")),
      whole_test_(frame::Named(new QPushButton("Полностью"), "whole_test")) {
  setWindowTitle("Самописец сигналов");
  if (style.has_frequency) {
    frequency_ = new CLegendItem("Частота", 0);
    AddAboveLegend(frequency_);
    connect(frequency_, &CLegendItem::Changed, this, &CMultiAutolog::Refresh);
  }
  relative_->setChecked(true);
  AddBelowLegend(relative_);
  auto* views = new QWidget;
  auto* view_layout = new QHBoxLayout(views);
  view_layout->setContentsMargins({});
  for (QPushButton* button : {last_points_, whole_test_}) {
    button->setAutoDefault(false);
    view_layout->addWidget(button);
    connect(button, &QPushButton::clicked, this, [this, button] { ShowWholeTest(button == whole_test_); });
  }
  AddBelowLegend(views);
  connect(relative_, &QCheckBox::toggled, this, &CMultiAutolog::Reload);

  chart().SetOsc(0);
  chart().SetNarrowspec(1);
  chart().SetTypeYData(0);
  chart().SetTypeYAxis(1);
  chart().SetTextYAxis("g");
  // From the least level that is measured to the highest frequency.
  chart().SetMathly(-3);
  chart().SetMathdy(style.has_frequency ? 7 : 5);
}

void CMultiAutolog::Rebuild() {
  const bool is_relative = relative_->isChecked();
  chart().SetNumber(static_cast<int>(Curves().size()));
  chart().SetAltCoords(!is_relative ? 2 : style_.counts_points ? 0 : 1);
  chart().SetTextXAxis(!is_relative && style_.counts_points ? "" : "с");
  chart().SetTypeXAxis(0);
  chart().FormatX(is_relative ? style_.relative_time_format : "%d:%02d:%02d %d/%02d/%02d");
  resets_view_ = true;
}

void CMultiAutolog::Refresh() {
  const std::size_t count = recording_.Count();
  const std::size_t size = shows_whole_test_ ? std::max<std::size_t>(count, 2) : kLastPoints;
  const std::size_t first = count - std::min(count, size);
  SetTimeAxis(first, size);

  constexpr float kGap = std::numeric_limits<float>::quiet_NaN();
  const bool has_channels = !legend().Entries().empty();
  for (int index = 0; const Curve& curve : Curves()) {
    const CLegendItem& item = *curve.item;
    const bool is_shown = has_channels && item.IsTicked();
    const QString format = curve.is_frequency ? "Частота %0.2f Гц" : ReadOutFormat(item.Label(), "%0.2f", "g");
    DrawCurve(chart(), index++, {.format = format, .color = item.CurveColor()},
              is_shown ? Extended(curve.values, first, size, kGap, kGap) : std::vector<float>());
  }
}

void CMultiAutolog::WriteTable(formats::DtuWriter& table) const {
  const TestFacts facts = source().Recorded().facts;
  for (const QString& line : style_.table_lines(facts)) table.AddLine(line);
  table.AddLine(facts.EquipmentLine());
  table.AddLine(MomentText(QDateTime::currentDateTime()));

  std::vector<Curve> curves = Curves();
  std::erase_if(curves, [](const Curve& curve) { return !curve.item->IsTicked(); });
  const bool is_relative = relative_->isChecked();
  formats::DtuReportHeader header{.narrowspec = 1, .type_y_axis = chart().TypeYAxis()};
  QStringList names{is_relative ? "Время" : "Дата==Время"};
  QStringList units{is_relative ? "с" : "Дата==Время"};
  for (int index = 0; const auto& [item, values, is_frequency] : curves) {
    header.curves.push_back({index++, is_frequency ? kFrequencyColumnColor : item->CurveColor(), 2});
    names << (is_frequency ? item->Label() : item->Label() + style_.level_suffix);
    units << (is_frequency ? "Гц" : "g");
  }
  table.AddHeader(header);
  table.AddLine(names.join('\t'));
  table.AddLine(units.join('\t'));

  for (std::size_t point = 0; point < recording_.Count(); ++point) {
    QStringList cells{is_relative
                          ? table.Cell(recording_.Time()[point], u"%.6f")
                          : platform::FromOleDate(recording_.Date()[point], Qt::UTC).toString("yyyy/MM/dd  HH:mm:ss")};
    for (const Curve& curve : curves) cells << table.Cell(curve.values.empty() ? 0 : curve.values[point], u"%f");
    table.AddLine(cells.join('\t'));
  }
}

QStringList CMultiAutolog::TitleLines() const {
  const TestFacts facts = source().Recorded().facts;
  return style_.document_lines(facts) << facts.EquipmentText() << MomentText(QDateTime::currentDateTime());
}

std::vector<CMultiAutolog::Curve> CMultiAutolog::Curves() const {
  std::vector<Curve> curves;
  if (frequency_) curves.push_back({frequency_, recording_.Frequency(), true});
  for (const auto& [row, item] : legend().Entries()) curves.push_back({item, recording_.Level(row), false});
  return curves;
}

void CMultiAutolog::ShowWholeTest(bool whole) {
  shows_whole_test_ = whole;
  resets_view_ = true;
  last_points_->setEnabled(whole);
  whole_test_->setEnabled(!whole);
  Refresh();
}

void CMultiAutolog::SetTimeAxis(std::size_t first, std::size_t size) {
  const int points_in_view = chart().getEndPoint() - chart().getStartPoint() + 1;
  const bool follows = !shows_whole_test_ || points_in_view + style_.follow_margin >= static_cast<int>(size);
  if (chart().Size() != static_cast<int>(size)) chart().SetSize(static_cast<int>(size));
  auto start = static_cast<double>(first);
  auto end = static_cast<double>(first + size);
  if (!relative_->isChecked()) {
    const double now = platform::ToOleDate(QDateTime::currentDateTime());
    chart().AltDate(Extended(recording_.Date(), first, size + 1, now, kSecondInDays));
  } else if (!style_.counts_points) {
    // A dropped second puts the times ahead of the points' numbers. Each time is the end of its second.
    const std::vector<float> times_s = Extended(recording_.Time(), first, size + 1, 1.0f, 1.0f);
    chart().AltC(times_s);
    start = times_s.front() - 1;
    end = times_s[size - 1];
  }
  if (std::exchange(resets_view_, false) || (follows && chart().Xend() != end)) {
    SetXRange(chart(), start, end);
  } else {
    const double growth = end - chart().Xend();
    chart().SetXend(end);
    if (style_.counts_points && growth > 0) chart().SetMathlx(chart().Mathlx() + growth);
  }
}

}  // namespace qelora::shaker
