#include "dsp/iir/band.h"

#include <algorithm>
#include <array>

#include "dsp/arithmetic.h"

namespace qelora::dsp {
namespace {

constexpr std::size_t kScratchLength = 1024;

/// Designs a section, or switches it off; false only when a wanted section cannot be designed.
template <typename Sample>
bool SetEdge(BasicButterworthFilter<Sample>& section, FilterType type, Sample edge_hz) {
  section.Clear();
  return !(edge_hz > 0) || section.Create(type, edge_hz);
}

}  // namespace

template <typename Sample>
bool BasicBandFilter<Sample>::SetSampleFreq(const Sample* rate_hz) {
  Clear();
  high_pass_.SetSampleFreq(rate_hz);
  return low_pass_.SetSampleFreq(rate_hz);
}

template <typename Sample>
bool BasicBandFilter<Sample>::SetBand(Sample low_hz, Sample high_hz, FilterType type) {
  Clear();
  if (type != FilterType::kBandPass && type != FilterType::kBandStop) return false;
  type_ = type;
  const bool pass = type == FilterType::kBandPass;
  ready_ = SetEdge(high_pass_, FilterType::kHighPass, pass ? low_hz : high_hz) &&
           SetEdge(low_pass_, FilterType::kLowPass, pass ? high_hz : low_hz);
  return ready_;
}

template <typename Sample>
bool BasicBandFilter<Sample>::ReCreate() {
  for (auto* section : {&high_pass_, &low_pass_}) {
    if (ready_ && section->ready()) ready_ = section->ReCreate();
  }
  return ready_;
}

template <typename Sample>
bool BasicBandFilter<Sample>::Filter(std::span<const Sample> in, std::span<Sample> out) {
  if (!ready_) return false;
  if (in.data() != out.data()) std::ranges::copy(in, out.begin());
  const std::span samples = out.first(in.size());
  if (AddsBothSections()) {
    AddBothSections(samples);
  } else {
    high_pass_.FilterInPlace(samples);
    low_pass_.FilterInPlace(samples);
  }
  return true;
}

template <typename Sample>
double BasicBandFilter<Sample>::BeginAt(double level) {
  if (!ready_) return level;
  const double above = high_pass_.BeginAt(level);
  return AddsBothSections() ? above + low_pass_.BeginAt(level) : low_pass_.BeginAt(above);
}

template <typename Sample>
void BasicBandFilter<Sample>::AddBothSections(std::span<Sample> samples) {
  std::array<Sample, kScratchLength> above;
  while (!samples.empty()) {
    const std::span piece = samples.first(std::min(samples.size(), above.size()));
    high_pass_.Filter(piece, above);
    low_pass_.FilterInPlace(piece);
    Add(piece, above);
    samples = samples.subspan(piece.size());
  }
}

template class BasicBandFilter<double>;
template class BasicBandFilter<float>;

}  // namespace qelora::dsp
