#pragma once

#include <QDialog>
#include <QLineEdit>

namespace qelora::activex {

/// The small box in which a whole number is typed at once. Enter accepts it, and so does a click outside, which does
/// nothing else: on "Старт" it would begin with the former number. Escape or a click beside the text closes the box.
class digout : public QDialog {
  Q_OBJECT

 public:
  digout(const QString& text, QWidget* parent);

  QString Text() const { return edit_->text(); }

 protected:
  void mousePressEvent(QMouseEvent* event) override;

 private:
  QLineEdit* edit_;
};

}  // namespace qelora::activex
