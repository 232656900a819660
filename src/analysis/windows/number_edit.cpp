#include "analysis/windows/number_edit.h"

#include "activex/common/number_entry.h"
#include "platform/numbers.h"

namespace qelora::analysis {

NumberEdit::NumberEdit(const QString& name) {
  constexpr int kMostCharacters = 30;
  setObjectName(name);
  setMaxLength(kMostCharacters);
  setAlignment(Qt::AlignRight);
  setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);  // The buttons decide the column's width.
  activex::ExpectEntry(this, [this](const QString&) { return Typed().has_value(); });
  connect(this, &QLineEdit::editingFinished, this, [this] {
    if (!Typed()) ShowValue(shown_, format_);
  });
}

void NumberEdit::ShowValue(double value, const QString& format) {
  format_ = format;
  shown_ = value;
  setText(platform::FormatNumber(format, value));
}

std::optional<double> NumberEdit::Typed() const {
  const std::optional<double> number = platform::ParseNumber(platform::WithoutUnit(text(), format_));
  return number && *number >= 0 ? number : std::nullopt;
}

}  // namespace qelora::analysis
