#include "frame/editable_table.h"

#include <QComboBox>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QRegularExpression>
#include <QStyledItemDelegate>

#include "platform/numbers.h"

namespace qelora::frame {
namespace {

constexpr QColor kOddRowColor(248, 248, 248);
constexpr int kRowPadding = 6;
constexpr uint kLeastRowColor = 1000;
constexpr int kColumnTint = 14;
constexpr int kOddRowTint = 18;

/// The cell's text without the unit that may follow its number.
QString NumberPart(const QString& text) {
  static const QRegularExpression kUnit("(?<=[0-9])\\s+[^0-9\\s].*$");
  return QString(text).remove(kUnit).trimmed();
}

}  // namespace

class CListCtrlEx::Delegate : public QStyledItemDelegate {
 public:
  Delegate(CListCtrlEx* table, Editor kind, QStringList choices)
      : QStyledItemDelegate(table), table_(table), kind_(kind), choices_(std::move(choices)) {
    if (kind == Editor::kNumber) fits_ = activex::IsNumber;
  }

  Editor kind() const { return kind_; }
  void SetCheck(activex::EntryRule fits) { fits_ = std::move(fits); }

  QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem&, const QModelIndex&) const override {
    if (kind_ == Editor::kChoice) {
      auto* list = new QComboBox(parent);
      list->addItems(choices_);
      connect(list, &QComboBox::activated, table_, &CListCtrlEx::EndEdit);
      return list;
    }
    auto* edit = new QLineEdit(parent);
    if (fits_) activex::RestrictEntry(edit, fits_);
    return edit;
  }

  void setEditorData(QWidget* editor, const QModelIndex& cell) const override {
    const QString text = EditedPart(cell);
    if (auto* list = qobject_cast<QComboBox*>(editor)) return list->setCurrentIndex(list->findText(text));
    static_cast<QLineEdit*>(editor)->setText(text);
  }

  void setModelData(QWidget* editor, QAbstractItemModel* model, const QModelIndex& cell) const override {
    const auto* list = qobject_cast<QComboBox*>(editor);
    QString text = list ? list->currentText() : static_cast<QLineEdit*>(editor)->text();
    // What a cell shows may be rounded, so that storing it would change what it stands for.
    if (text == EditedPart(cell)) return;
    if (text.isEmpty() || (fits_ && !fits_(text))) return;
    if (kind_ == Editor::kNumber && table_->options_.stores_decimal_point) text.replace(',', '.');
    model->setData(cell, text);
    emit table_->CellEdited(cell.row(), cell.column());
  }

 protected:
  void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& cell) const override {
    QStyledItemDelegate::initStyleOption(option, cell);
    if (table_->options_.has_row_colors) option->backgroundBrush = table_->TintedColor(cell.row(), cell.column());
  }

  bool eventFilter(QObject* editor, QEvent* event) override {
    const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
    if (key != Qt::Key_Return && key != Qt::Key_Enter && key != Qt::Key_Escape) {
      return QStyledItemDelegate::eventFilter(editor, event);
    }
    const QModelIndex cell = table_->currentIndex();
    table_->EndEdit();
    table_->EditNextCell(cell.row(), cell.column(), key);
    return true;
  }

 private:
  QString EditedPart(const QModelIndex& cell) const {
    const QString text = cell.data().toString();
    return kind_ == Editor::kNumber ? NumberPart(text) : text;
  }

  CListCtrlEx* table_;
  Editor kind_;
  QStringList choices_;
  activex::EntryRule fits_;
};

CListCtrlEx::CListCtrlEx(const QStringList& captions, QWidget* parent)
    : QTableWidget(0, static_cast<int>(captions.size()), parent) {
  setHorizontalHeaderLabels(captions);
  horizontalHeader()->setStretchLastSection(true);
  horizontalHeader()->setHighlightSections(false);
  verticalHeader()->hide();
  verticalHeader()->setDefaultSectionSize(fontMetrics().height() + kRowPadding);
  setSelectionBehavior(SelectRows);
  setSelectionMode(SingleSelection);
  setEditTriggers(NoEditTriggers);
  setAlternatingRowColors(true);
  QPalette colors = palette();
  colors.setColor(QPalette::AlternateBase, kOddRowColor);
  setPalette(colors);
  connect(this, &QTableWidget::cellClicked, this, [this](int row, int column) {
    if (!options_.edits_on_double_click) BeginEdit(row, column);
  });
  connect(this, &QTableWidget::cellDoubleClicked, this, [this](int row, int column) {
    if (options_.edits_on_double_click) BeginEdit(row, column);
  });
}

void CListCtrlEx::SetOptions(const Options& options) {
  options_ = options;
  if (options.has_row_colors) setItemDelegate(new Delegate(this, Editor::kNone, {}));
}

void CListCtrlEx::SetColumnEditor(int column, Editor editor, const QStringList& choices) {
  EndEdit();
  if (const auto old = delegates_.extract(column)) old.mapped()->deleteLater();
  Delegate* const delegate = editor == Editor::kNone ? nullptr : new Delegate(this, editor, choices);
  setItemDelegateForColumn(column, delegate);
  if (delegate) delegates_[column] = delegate;
}

void CListCtrlEx::SetColumnCheck(int column, activex::EntryRule fits) {
  delegates_.at(column)->SetCheck(std::move(fits));
}

int CListCtrlEx::AppendRow(const QStringList& texts) {
  const int row = rowCount();
  insertRow(row);
  for (int column = 0; column < columnCount(); ++column) SetText(row, column, texts.value(column));
  return row;
}

void CListCtrlEx::SetText(int row, int column, const QString& text) {
  if (QTableWidgetItem* cell = Cell(row, column)) cell->setText(text);
}

QString CListCtrlEx::Text(int row, int column) const {
  return model()->index(row, column).data().toString();
}

double CListCtrlEx::Number(int row, int column) const {
  return platform::ParseNumber(Text(row, column)).value_or(0);
}

void CListCtrlEx::SetCellColor(int row, int column, const QColor& color) {
  if (QTableWidgetItem* cell = Cell(row, column)) cell->setBackground(color);
}

QColor CListCtrlEx::TintedColor(int row, int column) const {
  const auto number = static_cast<uint>(platform::LeadingInteger(Text(row, 0)).value_or(0));
  const uint color = number >= kLeastRowColor ? number : 0xFFFFFF;
  const Editor editor = EditorOf(column);
  // A component wraps around.
  const auto component = [&](int shift, Editor tinted_by) {
    const bool is_tinted = editor == Editor::kNone || editor == tinted_by;
    return static_cast<std::uint8_t>((color >> shift) - (is_tinted ? kColumnTint : 0) - row % 2 * kOddRowTint);
  };
  return {component(0, Editor::kNumber), component(8, Editor::kOwner), component(16, Editor::kText)};
}

void CListCtrlEx::BeginEdit(int row, int column) {
  const QModelIndex cell = model()->index(row, column);
  if (state() == EditingState && cell == currentIndex()) return;
  EndEdit();
  if (!cell.isValid() || EditorOf(column) == Editor::kNone || EditorOf(column) == Editor::kOwner) return;
  if (!options_.edits_empty_cells && Text(row, column).isEmpty()) return;
  setCurrentIndex(cell);
  edit(cell);
}

void CListCtrlEx::EndEdit() {
  QWidget* const editor = state() == EditingState ? indexWidget(currentIndex()) : nullptr;
  if (!editor) return;
  commitData(editor);
  closeEditor(editor, QAbstractItemDelegate::NoHint);
}

QTableWidgetItem* CListCtrlEx::Cell(int row, int column) {
  if (!model()->hasIndex(row, column)) return nullptr;
  if (!item(row, column)) setItem(row, column, new QTableWidgetItem);
  return item(row, column);
}

CListCtrlEx::Editor CListCtrlEx::EditorOf(int column) const {
  const auto delegate = delegates_.find(column);
  return delegate == delegates_.end() ? Editor::kNone : delegate->second->kind();
}

void CListCtrlEx::EditNextCell(int row, int column, int key) {
  if (const std::optional<int> rows_down = options_.rows_down_after_edit) {
    if (*rows_down > 0) BeginEdit(row + *rows_down, column);
    return;
  }
  if (key == Qt::Key_Escape) return;
  if (const auto next = delegates_.upper_bound(column); next != delegates_.end()) {
    BeginEdit(row, next->first);
  } else if (!delegates_.empty()) {
    BeginEdit(row + 1, delegates_.begin()->first);
  }
}

}  // namespace qelora::frame
