#pragma once

#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QPushButton>
#include <algorithm>

namespace qelora::autolog {

/// A selection outside the list becomes its nearest end.
inline void FillList(QComboBox& list, const QStringList& entries, int selection) {
  list.clear();
  list.addItems(entries);
  list.setCurrentIndex(std::min<int>(std::max(selection, 0), entries.size() - 1));
}

inline QDialogButtonBox* NewDialogButtons(QDialog& dialog, const QString& accept, const QString& reject) {
  auto* buttons = new QDialogButtonBox;
  buttons->addButton(accept, QDialogButtonBox::AcceptRole)->setObjectName("accept");
  buttons->addButton(reject, QDialogButtonBox::RejectRole)->setObjectName("reject");
  QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
  QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
  return buttons;
}

}  // namespace qelora::autolog
