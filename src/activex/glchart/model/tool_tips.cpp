#include "activex/glchart/model/tool_tips.h"

#include <algorithm>

#include "activex/glchart/model/axes.h"

namespace qelora::glchart {

bool PinToolTip(ChartModel& model, const QString& text, int pos) {
  if (pos < 0) return false;
  const auto same_place = std::ranges::find(model.tool_tips, pos, &ToolTip::pos);
  if (same_place == model.tool_tips.end()) {
    model.tool_tips.push_back({text, pos});
  } else {
    same_place->text += "; " + text;
  }
  return true;
}

std::optional<QRect> MarkerArea(const ChartModel& model, const ToolTip& tip) {
  constexpr int kSide = 20;
  const Axes axes(model);
  const int point = Truncate(axes.XToPointIndex(HasExponentX(model.block) ? std::log10(tip.pos) : tip.pos));
  if (point <= Truncate(axes.StartIndex() + 0.5) || point >= Truncate(axes.EndIndex() - 0.5)) return std::nullopt;
  return QRect(RoundPixel(axes.PointPixel(point)) - kSide / 2, model.block.PlotTop + 2, kSide, kSide);
}

ToolTip* ToolTipAt(ChartModel& model, QPoint position) {
  for (ToolTip& tip : model.tool_tips) {
    if (MarkerArea(model, tip).value_or(QRect()).contains(position)) return &tip;
  }
  return nullptr;
}

}  // namespace qelora::glchart
