#include "analysis/common/resolution_box.h"

#include <algorithm>

#include "platform/numbers.h"

namespace qelora::analysis {

void ResolutionBox::Offer(const LengthRules& rules, double rate_hz, int length) {
  rules_ = rules;
  rate_hz_ = rate_hz;
  offered_length_ = length;
  clear();
  for (const int entry : rules.Offered(rate_hz)) addItem(TextOf(entry), entry);
  ShowLength(rules.Fit(length));
  if (count() == 0) setEditText(platform::FormatNumber(u"%g", kFinestResolutionHz));
}

void ResolutionBox::PreferListed() {
  constexpr int kFastEntry = 5;      // 4096 samples
  constexpr int kDiscreteEntry = 8;  // 1250 samples
  if (count() == 0 || findData(offered_length_) >= 0) return;
  const int entry = rules_.transform == Transform::kFast ? kFastEntry : kDiscreteEntry;
  ShowLength(itemData(std::min(entry, count() - 1)).toInt());
}

int ResolutionBox::Length() const {
  if (currentText() == TextOf(shown_length_)) return shown_length_;
  if (const int entry = findText(currentText()); entry >= 0) return itemData(entry).toInt();
  const std::optional<double> typed_hz = Number();
  return typed_hz ? rules_.ForResolution(*typed_hz, rate_hz_) : shown_length_;
}

QString ResolutionBox::TextOf(int length) const {
  return platform::FormatNumber(u"%g", rate_hz_ / length);
}

void ResolutionBox::ShowLength(int length) {
  shown_length_ = length;
  setCurrentIndex(findData(length));
  setEditText(TextOf(length));
}

}  // namespace qelora::analysis
