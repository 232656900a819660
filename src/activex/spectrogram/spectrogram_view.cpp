#include "activex/spectrogram/spectrogram_view.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "activex/chart/columns.h"
#include "activex/common/fitted_text.h"
#include "activex/common/look.h"
#include "activex/spectrogram/axis_texts.h"
#include "platform/numbers.h"

namespace qelora::activex {
namespace {

constexpr int kTextGap = 4;

}  // namespace

SpectrogramView::SpectrogramView(QWidget* parent)
    : QWidget(parent),
      digit_color_(ToOleColor(kInk)),
      legend_color_(ToOleColor(kInk)),
      grid_color_(ToOleColor(kDanger)) {
  setAttribute(Qt::WA_OpaquePaintEvent);
  setFocusPolicy(Qt::StrongFocus);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
  SetReadoutFormat("Частота %.2f Гц    Время %.2f с    Уровень %.2f");
  FitAxesToRing();
}

void SpectrogramView::SetFinite(double& property, double value) {
  if (std::isfinite(value)) SetAndRepaint(*this, property, value);
}

void SpectrogramView::SetColumns(int columns) {
  Reallocate(std::clamp(columns, 1, kCapacity));
}

void SpectrogramView::SetRows(int rows) {
  wanted_rows_ = rows;
  Reallocate(Columns());
}

void SpectrogramView::Reallocate(int columns) {
  const int rows = std::clamp(wanted_rows_, 1, kCapacity / columns);
  if (columns == Columns() && rows == Rows()) return;
  ring_.Reset(columns, rows);
  FitAxesToRing();
}

void SpectrogramView::FitAxesToRing() {
  x_.count = Columns();
  cursor_ = {std::min(cursor_.x(), Columns() - 1), std::max(0, Rows() - 1)};
  FitTimeAxis();
}

void SpectrogramView::FitTimeAxis() {
  time_ = {.count = Rows(), .last = (Rows() - 1) * row_step_s_};
  update();
}

void SpectrogramView::SetRowStep(double step_s) {
  if (!std::isfinite(step_s) || step_s <= 0 || step_s == row_step_s_) return;
  row_step_s_ = step_s;
  FitTimeAxis();
}

void SpectrogramView::AppendRow(std::span<const float> row) {
  ring_.Append(row);
  update();
}

void SpectrogramView::Clear() {
  ring_.Clear();
  update();
}

float SpectrogramView::Cell(int column, int row) const {
  const std::span<const float> cells = Row(row);
  return column >= 0 && column < std::ssize(cells) ? cells[column] : std::numeric_limits<float>::quiet_NaN();
}

void SpectrogramView::SetXTable(std::span<const float> values) {
  x_table_.assign(values.begin(), values.end());
  update();
}

std::span<const float> SpectrogramView::XTable() const {
  return std::span(x_table_).first(std::ssize(x_table_) >= Columns() ? Columns() : 0);
}

double SpectrogramView::XOfColumn(int column) const {
  return column >= 0 && column < std::ssize(XTable()) ? x_table_[column] : x_.ValueOf(column);
}

void SpectrogramView::SetLevelSpan(double span) {
  if (span > 0) SetFinite(level_span_, span);
}

std::pair<double, double> SpectrogramView::Limits() const {
  constexpr double kUnlimited = std::numeric_limits<double>::infinity();
  if (!limits_on_) return {-kUnlimited, kUnlimited};
  return std::minmax(lower_limit_, upper_limit_);
}

void SpectrogramView::FitLevelRange() {
  chart::ValueRange range;
  for (int row = 0; row < Rows(); ++row) {
    for (const float level : Row(row)) range.IncludeFinite(level);
  }
  if (range.IsEmpty()) return;
  const auto [lower, upper] = Limits();
  SetLevelLow(std::clamp<double>(range.min, lower, upper));
  SetLevelSpan(std::clamp<double>(range.max, lower, upper) - level_low_);
}

void SpectrogramView::SetReadoutFormat(const QString& format) {
  axes_ = AxesOfReadoutFormat(format);
  SetAndRepaint(*this, readout_format_, format);
}

QString SpectrogramView::ReadoutText() const {
  const double level = Cell(CursorColumn(), CursorRow());
  return platform::FormatNumbers(std::isnan(level) ? WithoutLevel(readout_format_) : readout_format_,
                                 {XOfColumn(CursorColumn()), CursorRow() * row_step_s_, level});
}

formats::SpectrogramAxes SpectrogramView::Axes() const {
  formats::SpectrogramAxes axes = axes_;
  if (!x_unit_.isEmpty()) axes.x.unit = x_unit_;
  if (!time_unit_.isEmpty()) axes.time.unit = time_unit_;
  return axes;
}

QString SpectrogramView::Comment(int line) const {
  return line >= 0 && line < std::ssize(comments_) ? comments_[line] : QString();
}

void SpectrogramView::SetComment(int line, const QString& text) {
  if (line >= 0 && line < std::ssize(comments_)) comments_[line] = text;
}

bool SpectrogramView::Save(const QString& path) const {
  std::vector<float> cells;
  cells.reserve(static_cast<std::size_t>(Columns()) * Rows());
  for (int row = 0; row < Rows(); ++row) cells.insert(cells.end(), Row(row).begin(), Row(row).end());
  return formats::WriteSpectrogram(path, {.comments = comments_,
                                          .axes = Axes(),
                                          .readout_format = readout_format_,
                                          .x_first = x_.first,
                                          .x_last = x_.last,
                                          .x_table = {XTable().begin(), XTable().end()},
                                          .row_step_s = row_step_s_,
                                          .level_low = level_low_,
                                          .level_span = level_span_,
                                          .columns = Columns(),
                                          .cells = std::move(cells)});
}

void SpectrogramView::Adopt(formats::Spectrogram spectrogram) {
  comments_ = std::move(spectrogram.comments);
  axes_ = std::move(spectrogram.axes);
  x_unit_.clear();
  time_unit_.clear();
  readout_format_ = std::move(spectrogram.readout_format);
  x_ = {.first = spectrogram.x_first, .last = spectrogram.x_last};
  x_table_ = std::move(spectrogram.x_table);
  row_step_s_ = spectrogram.row_step_s;
  level_low_ = spectrogram.level_low;
  level_span_ = spectrogram.level_span;
  ring_.Assign(spectrogram.columns, std::move(spectrogram.cells));
  wanted_rows_ = Rows();
  cursor_ = {};
  FitAxesToRing();
}

PeakGrid& SpectrogramView::PeaksAt(QSize size) {
  peaks_.Lay(x_.Window(), time_.Window(), size);
  return peaks_;
}

LevelScale SpectrogramView::Levels() const {
  const auto [lower, upper] = Limits();
  return {level_low_, level_span_, lower, upper, greyscale_ ? chart::Ramp::kGrey : chart::Ramp::kColor};
}

void SpectrogramView::BringCursorIntoView() {
  const CellWindow shown = x_.Window();
  // The view is at least one cell wide, so the cell nearest to either end has its middle in it.
  const double nearest = std::round(std::min(std::max<double>(CursorColumn(), shown.begin), shown.end - 1));
  SetAndRepaint(*this, cursor_, QPoint(static_cast<int>(nearest), CursorRow()));
}

QPointF SpectrogramView::CursorFractions() const {
  return {x_.Window().FractionOf(CursorColumn()), time_.Window().FractionOf(CursorRow())};
}

void SpectrogramView::DrawLegend(QPainter& painter, const QString& corner_unit, int left_margin) const {
  painter.fillRect(rect(), FromOleColor(back_color_));
  painter.setFont(ScaleFont());
  painter.setPen(FromOleColor(digit_color_));
  const int corner = std::max(left_margin, painter.fontMetrics().horizontalAdvance(corner_unit) + 3 * kTextGap);
  painter.drawText(QRect(0, 0, corner - 2 * kTextGap, kLegendHeight), Qt::AlignRight | Qt::AlignVCenter, corner_unit);
  painter.setPen(FromOleColor(legend_color_));
  DrawFittedText(painter, QRectF(corner, 3, width() - corner - kTextGap, kLegendHeight - 6), ReadoutText(),
                 ReadoutFont(), Qt::AlignLeft);
}

void SpectrogramView::DrawUnscaled(QPainter& painter, QPoint top_left, QImage& cells) const {
  cells.setDevicePixelRatio(devicePixelRatioF());
  painter.drawImage(top_left, cells);
}

void SpectrogramView::DrawBottomScale(QPainter& painter, const QLineF& line, const ScaleMarks& marks,
                                      const QString& unit) const {
  painter.setFont(ScaleFont());
  painter.setPen(FromOleColor(digit_color_));
  const int unit_width = painter.fontMetrics().horizontalAdvance(unit);
  const int unit_left = std::min(static_cast<int>(line.x2()) + 5 * kTextGap, width() - unit_width - kTextGap);
  painter.drawText(QRectF(unit_left, line.y2() + kTextGap, unit_width, kScaleHeight - kTextGap),
                   Qt::AlignCenter | Qt::TextDontClip, unit);
  DrawScale(painter, line, Qt::BottomEdge, marks, QRectF(0, 0, unit_left - kTextGap, height()));
}

}  // namespace qelora::activex
