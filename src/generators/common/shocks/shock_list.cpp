#include "generators/common/shocks/shock_list.h"

#include <QAbstractTableModel>
#include <QBoxLayout>
#include <QCheckBox>
#include <QHeaderView>
#include <QPushButton>
#include <QTableView>
#include <array>

#include "frame/controls.h"

namespace qelora::shaker {
namespace {

/// In pixels at 96 dpi; a caption that needs more gets it.
constexpr std::array kListWidths{60, 160, 108, 105, 90, 105};

/// All but the shock's number.
QStringList CellsOf(const ShockRow& row) {
  return {QDateTime::fromSecsSinceEpoch(row.time_s).toString("yyyy/MM/dd  HH:mm:ss"),
          QString::number(row.duration_ms, 'f', 2),
          QString::number(row.acceleration, 'f', row.acceleration < 1 ? 3 : 1),
          QString::number(row.motion.velocity_mm_s, 'f', 1), QString::number(row.motion.displacement_mm, 'f', 1)};
}

}  // namespace

class ShockList::Model : public QAbstractTableModel {
 public:
  Model(const Series& series, QObject* parent) : QAbstractTableModel(parent), series_(&series) {}

  void Reset(const Series& series) {
    beginResetModel();
    series_ = &series;
    rows_ = TableSize();
    endResetModel();
  }
  void Grow() {
    if (TableSize() <= rows_) return;
    beginInsertRows({}, rows_, TableSize() - 1);
    rows_ = TableSize();
    endInsertRows();
  }

  int rowCount(const QModelIndex& parent) const override { return parent.isValid() ? 0 : rows_; }
  int columnCount(const QModelIndex& parent) const override { return parent.isValid() ? 0 : kListWidths.size(); }
  QVariant data(const QModelIndex& cell, int role) const override {
    if (role != Qt::DisplayRole || cell.row() >= TableSize()) return {};
    if (cell.column() == 0) return QString::number(cell.row() + 1);
    return CellsOf(series_->results.table[cell.row()]).at(cell.column() - 1);
  }
  QVariant headerData(int column, Qt::Orientation orientation, int role) const override {
    if (role != Qt::DisplayRole || orientation != Qt::Horizontal) return {};
    return QStringList{"Номер",          "Время",          "Длительность, мс", "Ускорение, " + series_->facts.unit,
                       "Скорость, мм/с", "Перемещение, мм"}
        .value(column);
  }

 private:
  int TableSize() const { return static_cast<int>(series_->results.table.size()); }

  const Series* series_;
  int rows_ = 0;
};

ShockList::ShockList(const ShockListStyle& style, const Series& series, QWidget* parent)
    : QDialog(parent),
      style_(style),
      series_(&series),
      model_(new Model(series, this)),
      list_(frame::Named(new QTableView, "shocks")),
      follows_(frame::Named(new QCheckBox("Автоматически прокручивать таблицу вниз"), "follow_shocks")) {
  setWindowTitle(style.caption);
  list_->setModel(model_);
  list_->setSelectionBehavior(QAbstractItemView::SelectRows);
  list_->horizontalHeader()->setStretchLastSection(true);
  list_->horizontalHeader()->setHighlightSections(false);
  list_->verticalHeader()->hide();
  list_->verticalHeader()->setDefaultSectionSize(fontMetrics().height() + 6);
  follows_->setChecked(true);
  auto* save = frame::Named(new QPushButton("Сохранить отчёт"), "save_report");
  save->setAutoDefault(false);
  connect(save, &QPushButton::clicked, this, [this] { SaveReport(*this, style_.file_prefix, Writers()); });

  auto* bottom = new QHBoxLayout;
  bottom->addWidget(follows_, 1);
  bottom->addWidget(save);
  auto* layout = new QVBoxLayout(this);
  layout->addWidget(list_);
  layout->addLayout(bottom);
  resize(780 * logicalDpiX() / 96, 420);
}

void ShockList::Reload(const Series& series) {
  series_ = &series;
  model_->Reset(series);
  for (int column = 0; const int width : kListWidths) {
    const int caption_width = list_->horizontalHeader()->sectionSizeHint(column);
    list_->setColumnWidth(column++, std::max(width * logicalDpiX() / 96, caption_width));
  }
}

void ShockList::ShowNewRows() {
  model_->Grow();
  if (follows_->isChecked() && isVisible()) list_->scrollToBottom();
}

void ShockList::showEvent(QShowEvent* event) {
  QDialog::showEvent(event);
  ShowNewRows();
}

ReportWriters ShockList::Writers() const {
  return {std::bind_front(&ShockList::WriteTable, this), std::bind_front(&ShockList::WriteDocument, this)};
}

void ShockList::WriteTable(formats::DtuWriter& table) const {
  for (const QString& line : style_.table_lines(*series_, Title())) table.AddLine(line);
  table.AddLine(series_->facts.EquipmentText() + ' ');
  table.AddLine(LastShockMoment());
  table.AddHeader(formats::DtuReportHeader{
      .narrowspec = 1, .type_line = 0, .curves = {{0, 0x2020C0}, {1, 0x404040}, {2, 0x20C020}, {3, 0xC02020}}});
  table.AddLine("Дата==Время\tДлительность\tУскорение\tСкорость\tПеремещение");
  table.AddLine(QString("Дата==Время\tмс\t%1\tмм/с\tмм").arg(series_->facts.unit));
  for (const ShockRow& row : series_->results.table) table.AddLine(CellsOf(row).join('\t'));
}

void ShockList::WriteDocument(formats::RtfWriter& document) const {
  const SeriesFacts& facts = series_->facts;
  QStringList lines{facts.test_type,
                    Title(),
                    facts.AmplitudeText(),
                    facts.duration_text + facts.edges_text,
                    facts.CountText(series_->results.status.shocks_done),
                    facts.device_text,
                    facts.test.ShakerText(),
                    LastShockMoment()};
  lines << QStringList(style_.blank_paragraphs)
        << QString("Время\tДлитель. (мс)\tУскорение (%1)\tСкорость (мм/с)\tПеремещ. (мм)").arg(facts.unit);
  for (const QString& line : lines) document.AddParagraph(line);
  for (const ShockRow& row : series_->results.table) document.AddParagraph(CellsOf(row).join('\t'));
}

QString ShockList::LastShockMoment() const {
  const std::vector<ShockRow>& table = series_->results.table;
  return MomentText(QDateTime::fromSecsSinceEpoch(table.empty() ? 0 : table.back().time_s));
}

}  // namespace qelora::shaker
