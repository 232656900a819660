#include "viewer/recbrowse/view/formula_edit.h"

#include <QKeyEvent>
#include <QMimeData>
#include <QSyntaxHighlighter>

#include "viewer/recbrowse/data/formula_tokens.h"

namespace qelora::recbrowse {
namespace {

QColor ColourOf(TokenKind kind) {
  switch (kind) {
    case TokenKind::kBracket:
    case TokenKind::kBlank:
      return {255, 100, 0};
    case TokenKind::kNumber:
      return {100, 0, 180};
    case TokenKind::kFunction:
      return {0, 150, 50};
    case TokenKind::kOperator:
      return {0, 200, 150};
    case TokenKind::kColumn:
      return {0, 0, 255};
    default:
      return {255, 40, 40};
  }
}

class FormulaColours : public QSyntaxHighlighter {
 public:
  using QSyntaxHighlighter::QSyntaxHighlighter;

 protected:
  void highlightBlock(const QString& text) override {
    for (const Token& token : SplitFormula(text)) {
      setFormat(token.start, static_cast<int>(token.text.size()), ColourOf(token.kind));
    }
  }
};

}  // namespace

FormulaEdit::FormulaEdit(const ResultData& data, QWidget* parent) : QPlainTextEdit(parent), data_(data) {
  constexpr int kMargin = 2;
  setLineWrapMode(NoWrap);
  setTabChangesFocus(true);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  document()->setDocumentMargin(kMargin);
  setFixedHeight(fontMetrics().height() + 2 * (kMargin + frameWidth() + 1));
  new FormulaColours(document());

  QMenu* signs = menu_->addMenu("Операции");
  for (const char* sign : {"+", "-", "*", "/"}) AddInsertion(*signs, sign);
  QMenu* functions = menu_->addMenu("Мат. функции");
  QMenu* measures = menu_->addMenu("Измер. функции");
  for (int code = 0; const char* name : kFunctionNames) {
    AddInsertion(Function{code++} < Function::kMin ? *functions : *measures, name + QString("()"));
  }
}

void FormulaEdit::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter || event->key() == Qt::Key_Escape) {
    emit Confirmed();
  } else {
    QPlainTextEdit::keyPressEvent(event);
  }
}

void FormulaEdit::focusOutEvent(QFocusEvent* event) {
  QPlainTextEdit::focusOutEvent(event);
  emit FocusLost();
}

void FormulaEdit::contextMenuEvent(QContextMenuEvent* event) {
  RebuildColumnMenu();
  menu_->popup(event->globalPos());
}

void FormulaEdit::insertFromMimeData(const QMimeData* source) {
  insertPlainText(source->text().section('\n', 0, 0).remove('\r'));
}

void FormulaEdit::RebuildColumnMenu() {
  column_menu_->clear();
  AddInsertion(*column_menu_, ColumnReference(kRowNumbers));
  for (const Column& column : data_.columns) AddInsertion(*column_menu_, ColumnReference(column.number));
}

void FormulaEdit::AddInsertion(QMenu& menu, const QString& text) {
  menu.addAction(text, this, [this, text] { insertPlainText(text); });
}

}  // namespace qelora::recbrowse
