#pragma once

#include <QLineEdit>

namespace qelora::analysis {

/// An edit box for a number, which is brought within its limits without a word when the user leaves the box.
class BoundedEdit : public QLineEdit {
  Q_OBJECT

 public:
  /// `format` has one conversion of a number.
  BoundedEdit(const char* name, const char* format, double value, double lowest, double highest);

  /// The typed number, within the limits. Without one it is the number last shown, with all its digits.
  double Value() const;
  void ShowValue(double value);
  /// The text stays as it is.
  void SetLimits(double lowest, double highest);

 signals:
  void Left();

 private:
  void focusOutEvent(QFocusEvent* event) override;

  const char* const format_;
  double value_ = 0;
  double shown_ = 0;
  double lowest_;
  double highest_;
};

}  // namespace qelora::analysis
