#pragma once

#include <QDialog>
#include <QLineEdit>

namespace qelora::activex {

/// The small box in which a whole number is typed at once. Enter accepts it; Escape or a click beside the text closes
/// it.
class digout : public QDialog {
  Q_OBJECT

 public:
  digout(const QString& text, QWidget* parent);

  QString Text() const { return edit_->text(); }

 protected:
  void mousePressEvent(QMouseEvent*) override { reject(); }

 private:
  QLineEdit* edit_;
};

}  // namespace qelora::activex
