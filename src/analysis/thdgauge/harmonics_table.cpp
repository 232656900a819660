#include "analysis/thdgauge/harmonics_table.h"

#include <QHeaderView>

namespace qelora::thdgauge {
namespace {

constexpr int kRuleRow = kListedHarmonics;
constexpr int kCoefficientRow = kRuleRow + 1;

}  // namespace

HarmonicsTable::HarmonicsTable() : CListCtrlEx({"Гармоника", "Частота, Гц", "Коэффициент"}) {
  setObjectName("table");
  for (int row = 0; row <= kCoefficientRow; ++row) AppendRow({" ", " ", " "});
  horizontalHeader()->setSectionResizeMode(QHeaderView::Stretch);
  setFixedWidth(columnCount() * fontMetrics().horizontalAdvance("  Коэффициент  "));
  setTextElideMode(Qt::ElideNone);
}

void HarmonicsTable::Show(const Distortion& result, bool decibels) {
  std::vector<TableRow> rows = HarmonicRows(result, decibels);
  rows.resize(kListedHarmonics, {" ", " ", " "});
  for (int row = 0; row < kListedHarmonics; ++row) ShowRow(row, rows[row]);
  ShowRow(kRuleRow, {"—————", "——————", "———————"});
  ShowRow(kCoefficientRow, CoefficientRow(result, decibels));
}

void HarmonicsTable::Clear() {
  for (int row = 0; row <= kCoefficientRow; ++row) ShowRow(row, {" ", " ", " "});
}

void HarmonicsTable::ShowRow(int row, const TableRow& texts) {
  SetText(row, 0, texts.name);
  SetText(row, 1, texts.frequency);
  SetText(row, 2, texts.level);
}

}  // namespace qelora::thdgauge
