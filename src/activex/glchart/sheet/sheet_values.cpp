#include "activex/glchart/sheet/sheet_values.h"

#include <algorithm>

#include "activex/glchart/model/x_window.h"
#include "activex/glchart/sheet/limits.h"

namespace qelora::glchart {

SheetValues ReadSheetValues(const ChartModel& model) {
  const GraphBlock& block = model.block;
  SheetValues values{
      .line_type = block.TypeLine,
      .curves = {},
      .grid_code = block.TypeAbs,
      .x_limits = ShownXLimits(model),
      .y_limits = ShownYLimits(block),
      .shown_x_limits = ShownXLimits(model),
      .shown_y_limits = ShownYLimits(block),
      .font_size = block.FontSize,
      .grid_color = block.ClrGrd,
      .cursor_color = block.ClrCrs,
      .background_color = block.ClrFon,
      .digit_color = block.ClrDig,
      .legend_color = block.ClrLeg,
      .x_scale = ChosenXScale(block),
      .y_scale = block.TypeYAxis,
      .offers_x_scales = block.Osc == 0,
      .offers_y_scales = block.Narrowspec != 0,
      .inscription = model.inscription,
  };
  for (int i = 0; i < block.Number; ++i) {
    values.curves.push_back({model.curve_names[i], block.Valid[i] != 0, block.ClrGrf[i], block.LineWidth[i],
                             block.TypeFill[i] != 0, block.TypeGrf[i]});
  }
  return values;
}

void ApplySheetValues(const SheetValues& values, ChartModel& model) {
  GraphBlock& incoming = model.incoming.emplace(model.block);
  ChooseXScale(values.x_scale, incoming, model.properties);
  incoming.TypeYAxis = values.y_scale;
  for (std::size_t i = 0; i < values.curves.size(); ++i) {
    const CurveStyle& style = values.curves[i];
    incoming.Valid[i] = style.shown;
    incoming.ClrGrf[i] = style.color;
    incoming.LineWidth[i] = std::clamp(style.line_width, 1, kMaxSheetLineWidth);
    incoming.TypeFill[i] = style.filled;
    incoming.TypeGrf[i] = values.y_scale == YScale::kLinear ? style.fill_base : FillBase::kBottom;
  }
  incoming.TypeLine = values.line_type;
  incoming.TypeAbs = values.grid_code;
  incoming.FontSize = values.font_size;
  incoming.ClrGrd = values.grid_color;
  incoming.ClrCrs = values.cursor_color;
  incoming.ClrFon = values.background_color;
  incoming.ClrDig = values.digit_color;
  incoming.ClrLeg = values.legend_color;

  SetXLimits(values.x_limits, values.shown_x_limits, model, incoming);
  model.fit_y_pending = !SetYLimits(values.y_limits, values.shown_y_limits, model.block, incoming);

  model.inscription = values.inscription;
  if (!model.inscription.shown) model.inscription.text.clear();
}

}  // namespace qelora::glchart
