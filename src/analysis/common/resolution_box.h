#pragma once

#include "analysis/common/block_length.h"
#include "analysis/common/parameter_controls.h"

namespace qelora::analysis {

/// The box "resolution": the user picks or types a frequency resolution in Hz, and so chooses the block length. The
/// text has only six digits, so what the box has written itself stands for the exact length that it was made from.
class ResolutionBox : public NumberBox {
 public:
  ResolutionBox() : NumberBox("resolution") {}

  /// Lists the resolutions of a range with this rate, and shows that of `length`, or of the allowed length next to it.
  void Offer(const LengthRules& rules, double rate_hz, int length);
  /// After `Offer`: when its length is not in the list, picks a middling entry in its place.
  void PreferListed();

  /// Always one that the rules allow.
  int Length() const;

 private:
  /// Rewrites a typed resolution as the one that will be used.
  void OnLeft() override { ShowLength(Length()); }
  QString TextOf(int length) const;
  void ShowLength(int length);

  LengthRules rules_;
  double rate_hz_ = 0;
  int offered_length_ = 0;
  int shown_length_ = 0;
};

}  // namespace qelora::analysis
