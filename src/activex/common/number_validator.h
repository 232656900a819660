#pragma once

#include <QValidator>

namespace qelora::activex {

/// For an edit box: a number can be typed into it in every notation that `platform::ParseNumber` reads. A text that
/// cannot become one is refused whole, also when pasted. The box's owner still judges what stands there in the end.
class NumberValidator : public QValidator {
 public:
  enum class Sign { kAny, kPositive };

  explicit NumberValidator(QObject* parent, Sign sign = Sign::kAny) : QValidator(parent), sign_(sign) {}

  State validate(QString& text, int& cursor) const override;

 private:
  const Sign sign_;
};

}  // namespace qelora::activex
