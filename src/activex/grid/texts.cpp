#include "activex/grid/texts.h"

#include "activex/chart/value_text.h"
#include "platform/decimal_text.h"
#include "platform/numbers.h"

namespace qelora::grid {
namespace {

using platform::FormatNumber;

}  // namespace

std::vector<ReadoutText> Readout(const Model& model) {
  std::vector<ReadoutText> texts{{FormatNumber(model.x_format, model.ShownX(model.cursor)), model.colors.digits}};
  if (model.visible_points == 0 || (model.visible_points > 0 && model.cursor > model.visible_points)) return texts;
  for (const int curve : model.curves.Shown()) {
    const CurveStyle& style = model.curves.Style(curve);
    texts.push_back({chart::ValueText(style.format, model.curves.Samples(curve)[model.cursor]), style.color});
  }
  return texts;
}

QString CursorText(const Model& model) {
  QString text = model.caption + '\n' + FormatNumber(model.x_format, model.ShownX(model.cursor)) + '\n';
  for (const int curve : model.curves.Shown()) {
    text += chart::ValueText(model.curves.Style(curve).format, model.curves.Samples(curve)[model.cursor]) + '\n';
  }
  return text + '\n';
}

QString DataTable(const Model& model, QChar decimal_separator) {
  const ViewWindow& window = model.window;
  const std::vector<int> shown = model.curves.Shown();
  QString table;
  int rows = 0;
  for (int i = 0; i < model.curves.size() && rows < chart::kMostTableRows; ++i) {
    const double x = window.XOf(i, model.curves.size());
    if (x < window.left || x > window.left + window.width) continue;
    table += FormatNumber(u"%f\t", model.ShownX(i));
    for (const int curve : shown) table += platform::DecimalText(model.curves.Samples(curve)[i]) + '\t';
    table += '\n';
    ++rows;
  }
  return table.replace('.', decimal_separator);
}

}  // namespace qelora::grid
