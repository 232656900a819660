#include "activex/glchart/model/layout.h"

#include <algorithm>

#include "activex/common/bevel.h"
#include "activex/glchart/model/cursor.h"
#include "activex/glchart/model/readouts.h"
#include "activex/glchart/model/value_rules.h"
#include "platform/text.h"

namespace qelora::glchart {
namespace {

constexpr int kMinPlotWidth = 80;
constexpr int kMinPlotHeight = 50;
constexpr int kMinLeftMargin = 30;
constexpr int kMinBottomMargin = 17;
constexpr int kLabelPadding = 9;
constexpr int kTextIndent = 5;
constexpr int kReadoutGap = 10;
constexpr int kMaxReadoutRows = 5;
constexpr int kMaxInscriptionLines = 10;

int RowHeight(const GraphBlock& block) {
  return block.FontSize + 4;
}

int InscriptionHeight(const ChartModel& model) {
  const std::vector<Label> lines = InscriptionLines(model);
  return lines.empty() ? 0 : lines.back().origin.y() + 2;
}

/// Lays the plot area out below `readout_rows` of read-outs.
void PlacePlot(ChartModel& model, const QFontMetrics& metrics, int readout_rows) {
  GraphBlock& block = model.block;
  const int label_rows = block.AltCoords == XMode::kDates ? 2 : 1;
  block.ReadoutRows = readout_rows;
  block.PlotBottomMargin = std::max(label_rows * RowHeight(block), kMinBottomMargin);
  block.PlotTop = InscriptionHeight(model) + readout_rows * RowHeight(block) + 2;
  block.PlotHeight = std::max(model.size.height() - block.PlotTop - block.PlotBottomMargin, kMinPlotHeight);
  model.own_left_margin = std::max(YLabelsWidth(model, metrics) + kLabelPadding, kMinLeftMargin);
  block.PlotLeft = std::max(model.own_left_margin, model.least_left_margin);
  const int border = HasBorder(block) ? activex::kBevelWidth : 0;
  block.PlotWidth = std::max(model.size.width() - block.PlotLeft - border, kMinPlotWidth);
  PlaceCursor(model);
}

}  // namespace

QFont LabelFont(const GraphBlock& block) {
  QFont font(platform::ReadField(block.FontName));
  font.setPixelSize(block.FontSize);
  return font;
}

bool HasBorder(const GraphBlock& block) {
  return block.ClrFon != PlainColor(activex::kButtonFace);
}

void LayOut(ChartModel& model) {
  const QFontMetrics metrics(LabelFont(model.block));
  // The rows needed depend on the plot's width, and that, through the Y labels, on the rows given.
  for (int rows = 1;;) {
    PlacePlot(model, metrics, rows);
    const std::vector<Readout> readouts = Readouts(model, metrics);
    const int needed = 1 + (readouts.back().label.origin.y() - readouts[0].label.origin.y()) / RowHeight(model.block);
    if (needed <= rows) return;
    rows = needed;
  }
}

std::vector<Label> InscriptionLines(const ChartModel& model) {
  if (model.inscription.text.isEmpty()) return {};
  const int ascent = QFontMetrics(model.inscription.font).ascent();
  std::vector<Label> lines;
  QPoint origin(model.block.PlotLeft + kTextIndent, 0);
  for (const QString& line : model.inscription.text.split('\n').mid(0, kMaxInscriptionLines)) {
    origin.ry() += ascent;
    lines.push_back({origin, line});
  }
  return lines;
}

std::vector<Readout> Readouts(const ChartModel& model, const QFontMetrics& metrics) {
  const GraphBlock& block = model.block;
  const int left = block.PlotLeft + kTextIndent;
  QPoint origin(left, InscriptionHeight(model) + block.FontSize + 1);
  const QString x_text = CursorXText(model);
  std::vector<Readout> readouts{{{origin, x_text}, block.ClrCrs}};
  if (block.NumVisiblePoints > 0 && block.Px > block.NumVisiblePoints) return readouts;
  origin.rx() += metrics.horizontalAdvance(x_text) + kReadoutGap;
  int row = 1;
  for (const int curve : model.ShownCurves()) {
    const QString text = CurveValueText(block, curve, model.store.Curve(curve)[block.Px]);
    const int width = metrics.horizontalAdvance(text);
    if (origin.x() + width >= block.PlotLeft + block.PlotWidth) {
      if (++row > kMaxReadoutRows) break;
      origin = {left, origin.y() + RowHeight(block)};
    }
    readouts.push_back({{origin, text}, block.ClrGrf[curve]});
    origin.rx() += width + kReadoutGap;
  }
  return readouts;
}

}  // namespace qelora::glchart
