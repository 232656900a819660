#include "activex/lampctl/digout.h"

#include <QHBoxLayout>
#include <QMouseEvent>

#include "activex/common/number_entry.h"

namespace qelora::activex {

digout::digout(const QString& text, QWidget* parent) : QDialog(parent, Qt::Popup), edit_(new QLineEdit(text, this)) {
  constexpr int kMargin = 3;
  constexpr int kVisibleDigits = 14;
  setAttribute(Qt::WA_DeleteOnClose);
  setAttribute(Qt::WA_NoMouseReplay);
  auto* layout = new QHBoxLayout(this);
  layout->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
  layout->setSizeConstraint(QLayout::SetFixedSize);
  layout->addWidget(edit_);
  edit_->setAlignment(Qt::AlignCenter);
  edit_->setFixedWidth(kVisibleDigits * edit_->fontMetrics().horizontalAdvance('0'));
  ExpectEntry(edit_);
  edit_->selectAll();
  edit_->setFocus();
  connect(edit_, &QLineEdit::returnPressed, this, &QDialog::accept);
}

void digout::mousePressEvent(QMouseEvent* event) {
  const bool is_outside = !rect().contains(event->position().toPoint());
  is_outside && edit_->isModified() ? accept() : reject();
}

}  // namespace qelora::activex
