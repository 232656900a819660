#include "viewer/recbrowse/view/table_page.h"

#include <QBoxLayout>
#include <QClipboard>
#include <QGuiApplication>
#include <QScrollBar>
#include <new>

#include "frame/controls.h"
#include "frame/message_box.h"
#include "viewer/recbrowse/data/cell_exchange.h"
#include "viewer/recbrowse/data/cell_texts.h"
#include "viewer/recbrowse/data/formula.h"
#include "viewer/recbrowse/data/formula_tokens.h"
#include "viewer/recbrowse/view/progress_dialog.h"

namespace qelora::recbrowse {
namespace {

constexpr int kHeadingRow = -3;
constexpr int kNameRow = -2;
constexpr int kUnitRow = -1;

}  // namespace

TablePage::TablePage(CRecbrowseDoc& document, const activex::SpectrogramView* spectrogram)
    : document_(document), spectrogram_(spectrogram) {
  auto* formula_line = new QHBoxLayout;
  target_label_->setMinimumWidth(fontMetrics().horizontalAdvance("<Y000>"));
  target_label_->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
  formula_line->addWidget(frame::Named(target_label_, "formula_target"));
  formula_line->addWidget(new QLabel("="));
  formula_line->addWidget(frame::Named(formula_, "formula"), 1);
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins({});
  layout->setSpacing(2);
  layout->addWidget(frame::Named(info_, "info"));
  layout->addLayout(formula_line);
  layout->addWidget(frame::Named(grid_, "table"), 1);
  setFocusProxy(grid_);
  formula_->setEnabled(!spectrogram_);
  AddGridMenu();

  connect(grid_, &CellGrid::CurrentChanged, this, &TablePage::ShowFormula);
  connect(grid_, &CellGrid::Edited, this, &TablePage::StoreCell);
  connect(formula_, &FormulaEdit::Confirmed, this, &TablePage::ApplyFormula);
  connect(formula_, &FormulaEdit::FocusLost, this,
          [this] { document_.SetFormula(formula_target_, formula_->Formula()); });
  connect(&document_, &CRecbrowseDoc::ValuesChanged, this, &TablePage::UpdateScrollRanges);
  connect(&document_, &CRecbrowseDoc::TextsChanged, this, &TablePage::UpdateScrollRanges);
  UpdateScrollRanges();
  ShowFormula();
}

// An editor loses the focus while the page is taken apart, when it may no longer be heard.
TablePage::~TablePage() {
  for (const QObject* control : std::initializer_list<QObject*>{info_, grid_, formula_}) control->disconnect(this);
}

int TablePage::FirstRow() const {
  return grid_->verticalScrollBar()->value();
}

void TablePage::ShowRow(int row) {
  grid_->verticalScrollBar()->setValue(row);
  grid_->Mark({{row, kXColumn}, {row, std::max(data_.ColumnLimit() - 1, kXColumn)}});
}

void TablePage::CommitEdits() {
  info_->CommitEdit();
  grid_->CommitEdit();
}

CellGrid* TablePage::NewInfoGrid() {
  constexpr int kLinesInView = 4;
  const auto line_of = [this](Cell cell) {
    return spectrogram_ ? spectrogram_->Comment(cell.row) : data_.info_lines.value(cell.row).trimmed();
  };
  auto* grid = new CellGrid({.text = line_of, .is_editable = [this](Cell) { return !spectrogram_; }});
  grid->setFixedHeight(kLinesInView * grid->RowHeight() + 2 * grid->frameWidth());
  connect(grid, &CellGrid::Edited, this, [this](Cell cell, const QString& text) {
    document_.EditTexts([&](ResultData& data) {
      if (cell.row >= data.info_lines.size()) data.info_lines.resize(cell.row + 1);
      data.info_lines[cell.row] = text;
    });
  });
  return grid;
}

CellGrid* TablePage::NewDataGrid() {
  static constexpr int kLabelDigits = 10;
  static constexpr int kDateDigits = 23;
  static constexpr int kStartDigits = 28;  // The X of a signal is named after its start.
  static constexpr int kNumberDigits = 15;
  const auto width = [this](int column) {
    if (column == CellGrid::kLabelColumn) return kLabelDigits;
    if (data_.IsDateColumn(column)) return kDateDigits;
    return std::clamp(static_cast<int>(TableText({kNameRow, column}).size()), kNumberDigits, kStartDigits);
  };
  auto* grid =
      new CellGrid({.heading_rows = -kHeadingRow,
                    .text = [this](Cell cell) { return spectrogram_ ? SpectrogramText(cell) : TableText(cell); },
                    .width = width,
                    .is_editable = [this](Cell cell) { return IsEditable(cell); }});
  grid->verticalScrollBar()->setPageStep(spectrogram_ ? 1 : 5);
  grid->horizontalScrollBar()->setPageStep(2);
  return grid;
}

void TablePage::AddGridMenu() {
  auto* menu = new QMenu(this);
  menu->addAction("Копировать", this, &TablePage::Copy);
  menu->addAction("Вставить", this, [this] { Paste(PasteCells); });
  menu->addMenu("Вставить с интерполяцией")->addAction("Линейной", this, [this] { Paste(PasteInterpolated); });
  menu->addAction("Удалить столбец", this, &TablePage::DeleteColumn);
  for (QAction* edit : menu->actions().mid(1)) edit->setEnabled(!spectrogram_);
  connect(grid_, &CellGrid::MenuRequested, menu, [menu](QPoint position) { menu->popup(position); });
}

QString TablePage::TableText(Cell cell) const {
  if (cell.column == CellGrid::kLabelColumn) {
    return cell.row >= 0 && cell.row < data_.LongestColumn() ? QString::number(cell.row + 1) : QString();
  }
  if (cell.row == kHeadingRow) return ColumnHeading(cell.column);
  if (data_.IsDateColumn(cell.column)) {
    if (cell.row < 0) return cell.row == kNameRow ? data_.x_name : data_.x_unit;
    return data_.x_dates.Has(cell.row) ? CellDate(data_.Moment(cell.row)) : QString();
  }
  const Column* column = data_.FindColumn(cell.column);
  if (!column) return {};
  if (cell.row < 0) return cell.row == kNameRow ? column->name : column->unit;
  return column->values.Has(cell.row) ? CellNumber(ShownValue(*column, cell.row)) : QString();
}

QString TablePage::SpectrogramText(Cell cell) const {
  using platform::FormatNumber;
  if (cell.row == kHeadingRow) return TableText(cell);
  if (cell.row >= spectrogram_->Rows() || cell.column >= spectrogram_->Columns()) return {};
  const int row = spectrogram_->Rows() - 1 - cell.row;
  if (cell.column == CellGrid::kLabelColumn) {
    return cell.row < 0 ? QString() : FormatNumber(u"%0.2f с.", row * spectrogram_->RowStep());
  }
  if (cell.row == kUnitRow) return FormatNumber(u"%0.2f Гц", spectrogram_->XOfColumn(cell.column));
  return cell.row < 0 ? QString() : CellNumber(spectrogram_->Cell(cell.column, row));
}

bool TablePage::IsEditable(Cell cell) const {
  if (spectrogram_ || cell.row == kHeadingRow || data_.IsDateColumn(cell.column)) return false;
  return cell.row >= 0 || data_.FindColumn(cell.column);
}

void TablePage::UpdateScrollRanges() {
  if (spectrogram_) {
    info_->SetExtent(formats::kSpectrogramCommentLines, 0);
    grid_->SetExtent(spectrogram_->Rows(), spectrogram_->Columns());
  } else {
    info_->SetExtent(static_cast<int>(data_.info_lines.size()), 0);
    grid_->SetExtent(data_.LongestColumn(), data_.ColumnLimit());
  }
}

/// A formula that is typed for a column stays in the edit over one that does not exist yet, to be used again.
void TablePage::ShowFormula() {
  formula_target_ = grid_->Current().column;
  target_label_->setText(ColumnReference(formula_target_));
  if (const Column* column = data_.FindColumn(formula_target_)) formula_->setPlainText(column->formula);
}

void TablePage::StoreCell(Cell cell, const QString& text) {
  if (!IsEditable(cell)) return;
  if (cell.row < 0) {
    return document_.EditTexts([&](ResultData& data) {
      data.ObtainColumn(cell.column).*(cell.row == kNameRow ? &Column::name : &Column::unit) = text;
    });
  }
  const std::optional<float> number = TypedNumber(text);
  if (!number) return;
  document_.EditValues([&](ResultData& data) {
    data.ObtainColumn(cell.column).values.Set(cell.row, *number);
    return true;
  });
}

void TablePage::ApplyFormula() {
  document_.EditValues([&](ResultData& data) { return EvaluateFormula(formula_->Formula(), formula_target_, data); });
  document_.SetFormula(formula_target_, formula_->Formula());
}

void TablePage::Copy() try {
  const CellBlock block = grid_->Selection();
  std::unique_ptr<QMimeData> copied;
  if (spectrogram_) {
    copied =
        CopyTexts(block, "\r\n", [this](std::string& text, Cell cell) { text += SpectrogramText(cell).toStdString(); });
  } else {
    RunCancellable(this, "Копирование", [&](const KeepsOn& keeps_on) {
      copied = CopyCells(data_, block, keeps_on);
      if (copied) copied->moveToThread(thread());
    });
  }
  if (copied) QGuiApplication::clipboard()->setMimeData(copied.release());
} catch (const std::bad_alloc&) {
  frame::NewMessageBox(QMessageBox::NoIcon, this, "Unable to set Clipboard data")->open();
}

void TablePage::Paste(void (*paste)(const QMimeData&, Cell, ResultData&)) {
  const QMimeData* clipboard = QGuiApplication::clipboard()->mimeData();
  if (!clipboard || !clipboard->hasText()) return;
  document_.EditValues([&](ResultData& data) {
    paste(*clipboard, grid_->Selection().first, data);
    return true;
  });
}

void TablePage::DeleteColumn() {
  document_.EditValues([&](ResultData& data) { return data.RemoveColumn(grid_->MenuCell().column); });
}

}  // namespace qelora::recbrowse
