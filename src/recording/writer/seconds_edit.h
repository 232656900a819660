#pragma once

#include <QAbstractSpinBox>

namespace qelora::writer {

/// An edit of seconds with spin buttons. Only the buttons keep to the range: a number is its owner's to judge. A text
/// that is none is taken back when the edit is left.
class SecondsEdit : public QAbstractSpinBox {
  Q_OBJECT

 public:
  explicit SecondsEdit(QWidget* parent = nullptr);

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
  void focusInEvent(QFocusEvent* event) override;
  void focusOutEvent(QFocusEvent* event) override;

 private:
  void TakeBackWhatIsNoNumber();

  QString text_before_typing_;
  int least_s_ = 0;
  int most_s_ = 0;
};

}  // namespace qelora::writer
