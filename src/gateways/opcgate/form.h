#pragma once

// What the two dialogs that add items share.

#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QPushButton>
#include <QSpinBox>

#include "frame/controls.h"
#include "frame/spin_box.h"

namespace qelora::opcgate {

inline QSpinBox* NewNumberBox(const QString& name, int value, int most) {
  auto* box = frame::Named(new frame::SpinBox<QSpinBox>, name);
  box->setRange(0, most);
  box->setValue(value);
  return box;
}

/// Qt's own texts are Russian, but this program speaks English.
inline void AddOkAndCancel(QDialog& dialog, QFormLayout& form) {
  auto* buttons = new QDialogButtonBox;
  frame::Named(buttons->addButton("OK", QDialogButtonBox::AcceptRole), "ok")->setDefault(true);
  buttons->addButton("Cancel", QDialogButtonBox::RejectRole);
  QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
  QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
  form.addRow(buttons);
  form.setSizeConstraint(QLayout::SetFixedSize);
}

}  // namespace qelora::opcgate
