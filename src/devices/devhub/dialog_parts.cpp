#include "devices/devhub/dialog_parts.h"

#include <QBoxLayout>
#include <QDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPushButton>

#include "frame/controls.h"

namespace qelora::devhub {
namespace {

class FitValidator : public QValidator {
 public:
  FitValidator(std::function<bool(const QString&)> fits, QObject* parent)
      : QValidator(parent), fits_(std::move(fits)) {}

  State validate(QString& text, int&) const override { return fits_(text) ? Acceptable : Intermediate; }

 private:
  const std::function<bool(const QString&)> fits_;
};

}  // namespace

QLayout* ButtonRow(QDialog& dialog, std::initializer_list<QWidget*> leading) {
  auto* ok = frame::Named(new QPushButton("ОК"), "ok");
  auto* cancel = frame::Named(new QPushButton("Отмена"), "cancel");
  QObject::connect(ok, &QPushButton::clicked, &dialog, &QDialog::accept);
  QObject::connect(cancel, &QPushButton::clicked, &dialog, &QDialog::reject);
  auto* row = new QHBoxLayout;
  const auto add = [row](std::initializer_list<QWidget*> controls) {
    for (QWidget* control : controls) {
      if (auto* button = qobject_cast<QPushButton*>(control)) button->setAutoDefault(false);
      row->addWidget(control);
    }
  };
  add(leading);
  row->addStretch();
  add({ok, cancel});
  return row;
}

bool IsEnter(const QKeyEvent& event) {
  return event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter;
}

QLineEdit* ReadOnlyBox(const QString& name, const QString& text) {
  auto* box = frame::Named(new QLineEdit(text), name);
  box->setReadOnly(true);
  box->setFrame(false);
  box->setFocusPolicy(Qt::ClickFocus);
  box->setCursorPosition(0);
  QPalette palette = box->palette();
  palette.setColor(QPalette::Base, Qt::transparent);
  box->setPalette(palette);
  return box;
}

QLineEdit* CountBox(const QString& name, int value) {
  return frame::Named(new QLineEdit(QString::number(value)), name);
}

void SetFit(QLineEdit& box, std::function<bool(const QString&)> fits) {
  box.setValidator(new FitValidator(std::move(fits), &box));
}

QString SaveFailureText(const QString& path) {
  return "Не удалось сохранить файл " + path;
}

}  // namespace qelora::devhub
