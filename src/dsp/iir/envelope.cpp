#include "dsp/iir/envelope.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "dsp/arithmetic.h"

namespace qelora::dsp {

CIirFiltrEnvelopeDouble::CIirFiltrEnvelopeDouble() {
  for (auto& section : sections_) section.set_auto_order(false);
}

bool CIirFiltrEnvelopeDouble::SetSampleFreq(const double* rate_hz) {
  Clear();
  sections_.front().SetSampleFreq(rate_hz);
  return sections_.back().SetSampleFreq(rate_hz);
}

bool CIirFiltrEnvelopeDouble::SetTimeConstant(double time_s) {
  enabled_ = time_s > 0;
  ready_ = !enabled_ || std::ranges::all_of(
                            sections_, [=](auto& section) { return section.Create(FilterType::kLowPass, 1 / time_s); });
  return ready_;
}

double CIirFiltrEnvelopeDouble::ClampTimeConstant(double time_s) const {
  const double cutoff_hz = 1 / time_s;
  if (!(cutoff_hz > 0)) return std::numeric_limits<double>::infinity();
  return 1 / sections_.front().ClampFrequency(cutoff_hz);
}

bool CIirFiltrEnvelopeDouble::ReCreate() {
  if (ready_ && enabled_) ready_ = sections_.front().ReCreate() && sections_.back().ReCreate();
  return ready_;
}

bool CIirFiltrEnvelopeDouble::FilterInPlace(std::span<double> squares) {
  if (!ready_ || !enabled_) return false;
  for (auto& section : sections_) section.FilterInPlace(squares);
  // The low-passes undershoot when the signal stops.
  ClampBelow(squares, 0);
  SquareRoot(squares);
  return true;
}

double CIirFiltrEnvelopeDouble::BeginAt(double square) {
  for (auto& section : sections_) square = section.BeginAt(square);
  return std::sqrt(std::max(square, 0.0));
}

}  // namespace qelora::dsp
