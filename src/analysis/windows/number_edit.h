#pragma once

#include <QLineEdit>

namespace qelora::analysis {

/// A box for one number that is not negative. Typing anything else brings the last valid number back.
class NumberEdit : public QLineEdit {
  Q_OBJECT

 public:
  /// `takes_comma` lets "," stand for the point.
  /// `restored_format`, if any, is that of the last valid value when it replaces a text that is no number.
  NumberEdit(const QString& name, bool takes_comma, const char* restored_format = nullptr);

  /// 0 while the box is empty.
  double Value() const;
  /// What `format` puts after the number, such as a unit, may stay while the user edits.
  void ShowValue(double value, const QString& format);

 protected:
  void focusOutEvent(QFocusEvent* event) override;

 private:
  /// The text without blanks and unit.
  QString Digits() const;
  void CheckText();

  const bool takes_comma_;
  const char* restored_format_;
  QString format_ = "%.1f";
  double last_valid_ = 0;
};

}  // namespace qelora::analysis
