#pragma once

#include <QAbstractSpinBox>

namespace qelora::writer {

/// An edit of seconds with spin buttons. Only the buttons keep to the range: a number is its owner's to judge. A text
/// that is none gives way to the last number when the edit is left.
class SecondsEdit : public QAbstractSpinBox {
  Q_OBJECT

 public:
  explicit SecondsEdit(QWidget* parent = nullptr);

  /// What stands in the edit, or the last number while that is none.
  QString Number() const;
  double Seconds() const;
  void SetText(const QString& text);
  void SetSeconds(int seconds) { SetText(QString::number(seconds)); }
  void SetSpinRange(int least_s, int most_s);

  void stepBy(int steps) override;

 signals:
  void Changed();
  void FocusLost();

 protected:
  StepEnabled stepEnabled() const override { return StepUpEnabled | StepDownEnabled; }
  QValidator::State validate(QString& text, int& cursor) const override;
  /// Leaves Enter to the window, which may yet refuse the text.
  void keyPressEvent(QKeyEvent* event) override;
  void focusInEvent(QFocusEvent* event) override;
  void focusOutEvent(QFocusEvent* event) override;

 private:
  void TakeBackWhatIsNoNumber();

  QString last_number_;
  int least_s_ = 0;
  int most_s_ = 0;
};

}  // namespace qelora::writer
