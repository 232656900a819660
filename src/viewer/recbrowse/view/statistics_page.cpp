#include "viewer/recbrowse/view/statistics_page.h"

#include <QBoxLayout>
#include <QClipboard>
#include <QGuiApplication>
#include <QMenu>
#include <QPushButton>

#include "frame/controls.h"
#include "viewer/recbrowse/data/cell_texts.h"
#include "viewer/recbrowse/data/graph_axes.h"

namespace qelora::recbrowse {
namespace {

constexpr std::pair<const char*, double ColumnStatistics::*> kFigures[] = {
    {"Мин. значение", &ColumnStatistics::min},          {"Макс. значение", &ColumnStatistics::max},
    {"Мат. ожидание", &ColumnStatistics::mean},         {"Ср. кв. значение", &ColumnStatistics::rms},
    {"Ср. кв. отклонение", &ColumnStatistics::std_dev}, {"Основная частота", &ColumnStatistics::main_frequency_hz}};

/// The figures and an empty row.
constexpr int kRowsPerRange = std::ssize(kFigures) + 1;
constexpr int kFigureRows = 2 * kRowsPerRange - 1;

}  // namespace

StatisticsPage::StatisticsPage()
    : grid_(new CellGrid({.heading_rows = 1,
                          .text = [this](Cell cell) { return Text(cell); },
                          .width = [](int column) { return column == CellGrid::kLabelColumn ? 20 : 15; }})) {
  auto* refresh = frame::Named(new QPushButton("Обновить данные"), "refresh");
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 4, 0, 0);
  layout->setSpacing(2);
  layout->addWidget(refresh, 0, Qt::AlignLeft);
  layout->addWidget(frame::Named(grid_, "statistics"));
  auto* menu = new QMenu(this);
  menu->addAction("Копировать", this, &StatisticsPage::Copy);
  connect(grid_, &CellGrid::MenuRequested, menu, [menu](QPoint position) { menu->popup(position); });
  connect(refresh, &QPushButton::clicked, this, &StatisticsPage::RefreshRequested);
}

void StatisticsPage::Compute(const ResultData& data, RowRange visible) {
  if (visible.count < 2) visible = {};
  figures_.clear();
  const double rate_hz = RowsPerSecond(data);
  for (const Column& column : data.columns) {
    figures_[column.number] = {ComputeColumnStatistics(column.values, {0, column.values.Size()}, rate_hz),
                               ComputeColumnStatistics(column.values, visible, rate_hz)};
  }
  grid_->SetExtent(kFigureRows, data.ColumnLimit());
}

QString StatisticsPage::Text(Cell cell) const {
  if (cell.row < 0) return cell.column == CellGrid::kLabelColumn ? QString() : ColumnHeading(cell.column);
  if (cell.row >= kFigureRows || cell.row % kRowsPerRange == std::ssize(kFigures)) return {};
  const auto& [name, figure] = kFigures[cell.row % kRowsPerRange];
  if (cell.column == CellGrid::kLabelColumn) return name;
  const auto found = figures_.find(cell.column);
  return found == figures_.end() ? QString() : CellNumber(found->second[cell.row / kRowsPerRange].*figure);
}

void StatisticsPage::Copy() const {
  const auto append = [this](std::string& text, Cell cell) { text += Text(cell).toStdString(); };
  QGuiApplication::clipboard()->setMimeData(CopyTexts(grid_->Selection(), "\n", append).release());
}

}  // namespace qelora::recbrowse
