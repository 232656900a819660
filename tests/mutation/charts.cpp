// What a chart has taken must also be drawn.

#include <numeric>

#include "activex/glchart/glchart_ctrl.h"
#include "activex/xychart/xychart_ctrl.h"
#include "frame/settings_block.h"
#include "mutation/reader.h"

namespace qelora::test {
namespace {

using glchart::GraphBlock;

void Draw(QWidget& chart) {
  chart.resize(320, 240);
  chart.grab();
}

QByteArray XychartFile() {
  return "a\nb\n\n\n\n\n\n\n-2.0\t1.5\t2.5\t3.5\n-1.0\t-1.0\tnan\t0.0\n0.0\t4.0\t5.0\t6.0\n";
}

bool ShowXychartFile(const QByteArray& bytes) {
  xychart::CXychartCtrl chart;
  chart.LoadDataFromFile(AsFile(bytes));
  Draw(chart);
  // Comments without points are a file too: a damaged table shows in the rows that are left.
  const QString saved = ScratchPath("saved");
  chart.SaveDateToFile(saved);
  return ReadFile(saved).contains("6.000000");
}

/// Nearly all of a graph block belongs to further curves. These are the other fields, which mutants should hit.
constexpr frame::ByteRange kGraphFields[] = {
    {0, offsetof(GraphBlock, TypeGrf) + 8},       {offsetof(GraphBlock, TypeLine), 8},
    {offsetof(GraphBlock, TypeAbs), 32},          {offsetof(GraphBlock, Mathdx), 96},
    {offsetof(GraphBlock, FormatY), 16},          {offsetof(GraphBlock, Formatxy), 16},
    {offsetof(GraphBlock, ShowScalePropPage), 8},
};

QByteArray LoadCurve(glchart::CGlchartCtrl& chart) {
  std::vector<float> values(50);
  std::iota(values.begin(), values.end(), 0);
  chart.SetSize(std::ssize(values));
  chart.AltC(values);
  chart.Paint(values);
  GraphBlock block;
  chart.InWindPtr(block);
  return frame::ToBytes(block);
}

template <int kXScale, int kYScale, int kXMode>
QByteArray GraphFields() {
  glchart::CGlchartCtrl chart;
  chart.SetTypeXAxis(kXScale);
  chart.SetTypeYAxis(kYScale);
  chart.SetAltCoords(kXMode);
  const QByteArray block = LoadCurve(chart);
  QByteArray fields;
  for (const auto [offset, size] : kGraphFields) fields += block.mid(offset, size);
  return fields;
}

bool ShowGraphFields(const QByteArray& fields) {
  glchart::CGlchartCtrl chart;
  QByteArray bytes = LoadCurve(chart);
  for (qsizetype taken = 0; const auto [offset, size] : kGraphFields) {
    const QByteArray field = fields.mid(taken, size);
    bytes.replace(offset, field.size(), field);
    taken += size;
  }
  const auto block = frame::FromBytes<GraphBlock>(bytes);
  chart.OutWindPtr(block);
  Draw(chart);
  return block.BlockSize == glchart::kGraphBlockSize;
}

constexpr Reader kChartReaders[] = {
    {"Xychart", XychartFile, ShowXychartFile, 100},
    {"LinearGraph", GraphFields<0, 0, 0>, ShowGraphFields, 100},
    {"LogarithmicGraph", GraphFields<1, 1, 0>, ShowGraphFields, 100},
    {"OctaveGraph", GraphFields<2, 2, 1>, ShowGraphFields, 100},
    {"DatedGraph", GraphFields<0, 0, 2>, ShowGraphFields, 100},
};
INSTANTIATE_TEST_SUITE_P(Charts, Mutants, testing::ValuesIn(kChartReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
