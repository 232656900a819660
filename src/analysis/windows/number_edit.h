#pragma once

#include <QLineEdit>
#include <optional>

namespace qelora::analysis {

/// A box for one number that is not negative. An entry that is none gives way to the number last shown.
class NumberEdit : public QLineEdit {
  Q_OBJECT

 public:
  explicit NumberEdit(const QString& name);

  double Value() const { return Typed().value_or(shown_); }
  /// What `format` puts after the number, such as a unit, may stay while the user edits.
  void ShowValue(double value, const QString& format);

 private:
  std::optional<double> Typed() const;

  QString format_ = "%.1f";
  double shown_ = 0;
};

}  // namespace qelora::analysis
