#include "activex/common/number_entry.h"

#include <QLineEdit>
#include <QValidator>

#include "platform/numbers.h"

namespace qelora::activex {
namespace {

class WholeNumber : public QValidator {
 public:
  WholeNumber(QLineEdit* box, Sign sign) : QValidator(box), sign_(sign), earlier_(box->text()) {
    connect(box, &QLineEdit::textChanged, this, [this, box](const QString& text) {
      if (!box->isModified()) earlier_ = text;
    });
    connect(box, &QLineEdit::editingFinished, this, [this, box] { earlier_ = box->text(); });
  }

  State validate(QString& text, int&) const override {
    const std::optional<double> number = platform::ParseNumber(text);
    const bool fits = number && (sign_ == Sign::kAny || *number >= 0);
    return fits || text == earlier_ ? Acceptable : Intermediate;
  }

  void fixup(QString& text) const override { text = earlier_; }

 private:
  const Sign sign_;
  QString earlier_;
};

}  // namespace

void RestrictToNumber(QLineEdit* box, Sign sign) {
  box->setValidator(new WholeNumber(box, sign));
}

}  // namespace qelora::activex
