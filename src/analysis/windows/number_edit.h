#pragma once

#include <QLineEdit>

namespace qelora::analysis {

/// A box for one number that is not negative. Typing anything else brings the last valid number back.
class NumberEdit : public QLineEdit {
  Q_OBJECT

 public:
  /// `restored_format`, if any, is that of the last valid value when it replaces a text that is no number.
  explicit NumberEdit(const QString& name, const char* restored_format = nullptr);

  /// Without a typed number it is the one last shown.
  double Value() const;
  /// What `format` puts after the number, such as a unit, may stay while the user edits.
  void ShowValue(double value, const QString& format);

 protected:
  void focusOutEvent(QFocusEvent* event) override;

 private:
  /// The text without blanks and unit.
  QString Digits() const;
  void CheckText();

  const char* restored_format_;
  QString format_ = "%.1f";
  double shown_ = 0;
  double last_valid_ = 0;  ///< also while the user is typing
};

}  // namespace qelora::analysis
