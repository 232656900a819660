#include "activex/common/number_entry.h"

#include <QLineEdit>
#include <QValidator>
#include <utility>

#include "platform/numbers.h"

namespace qelora::activex {
namespace {

class ExpectedEntry : public QValidator {
 public:
  ExpectedEntry(QLineEdit* box, EntryRule fits) : QValidator(box), fits_(std::move(fits)) {}

  virtual bool Fits(const QString& text) const { return fits_(text); }

  State validate(QString&, int&) const override { return Acceptable; }

 private:
  const EntryRule fits_;
};

class RestrictedEntry : public ExpectedEntry {
 public:
  RestrictedEntry(QLineEdit* box, EntryRule fits) : ExpectedEntry(box, std::move(fits)), earlier_(box->text()) {
    connect(box, &QLineEdit::textChanged, this, [this, box](const QString& text) {
      if (!box->isModified()) earlier_ = text;
    });
    connect(box, &QLineEdit::editingFinished, this, [this, box] { earlier_ = box->text(); });
  }

  bool Fits(const QString& text) const override { return text == earlier_ || ExpectedEntry::Fits(text); }

  State validate(QString& text, int&) const override { return Fits(text) ? Acceptable : Intermediate; }
  void fixup(QString& text) const override { text = earlier_; }

 private:
  QString earlier_;
};

}  // namespace

bool IsNumber(const QString& text) {
  return platform::ParseNumber(text).has_value();
}

void RestrictEntry(QLineEdit* box, EntryRule fits) {
  box->setValidator(new RestrictedEntry(box, std::move(fits)));
}

void RestrictToNumber(QLineEdit* box, Sign sign) {
  RestrictEntry(box, [sign](const QString& text) {
    const std::optional<double> number = platform::ParseNumber(text);
    return number && (sign == Sign::kAny || *number >= 0);
  });
}

void ExpectEntry(QLineEdit* box, EntryRule fits) {
  box->setValidator(new ExpectedEntry(box, std::move(fits)));
}

bool WillGiveWay(const QLineEdit& box) {
  const auto* entry = dynamic_cast<const ExpectedEntry*>(box.validator());
  return entry && box.isModified() && !entry->Fits(box.text());
}

}  // namespace qelora::activex
