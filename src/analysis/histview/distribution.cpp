#include "analysis/histview/distribution.h"

#include <algorithm>
#include <utility>

#include "dsp/arithmetic.h"

namespace qelora::histview {

std::array<double, 8> Distribution::Figures() const {
  const double width = axis.Width();
  return {axis.ValueAt(moments.mean),
          moments.deviation * width,
          moments.variance * width * width,
          moments.asymmetry,
          moments.excess,
          moments.peak_factor,
          (moments.last - moments.first) * width,
          axis.ValueAt((axis.Offset(moments.first) + axis.Offset(moments.last)) / 2.0)};
}

DistributionFitter::DistributionFitter(const Axis& axis, YMode mode, const Laws& laws, const Comparisons& last)
    : columns_(axis.columns), mode_(mode), laws_(laws), comparisons_(last) {
  if (laws.chi_square) chi_square_ = ChiSquareLaw(columns_, laws.degrees_of_freedom, axis.WidthInUnits());
}

void DistributionFitter::SetReference(std::vector<float> shares) {
  reference_ = std::move(shares);
  reference_.resize(columns_);
  if (mode_ == YMode::kCounts) Normalise(reference_);
}

Distribution DistributionFitter::Fit(const SlidingCounts& counts, std::optional<Columns> part) {
  Distribution result{.axis = counts.axis(),
                      .samples = counts.total(),
                      .histogram = {counts.counts().begin(), counts.counts().end()},
                      .curves = {},
                      .moments = MomentsOf(counts.counts(), part),
                      .comparisons = {}};
  if (mode_ != YMode::kCounts) {
    Normalise(result.histogram);
    Represent(result.histogram, result.samples);
  }

  if (laws_.normal) result.curves[kNormal] = NormalLaw(columns_, result.moments);
  if (laws_.harmonic) result.curves[kHarmonic] = HarmonicLaw(columns_, result.moments);
  result.curves[kChiSquare] = chi_square_;
  result.curves[kReference] = reference_;
  for (std::vector<float>& curve : result.curves) Represent(curve, result.samples);

  Compare(result, counts.counts());
  result.comparisons = comparisons_;
  return result;
}

void DistributionFitter::Represent(std::vector<float>& curve, std::int64_t samples) const {
  if (mode_ == YMode::kCounts) dsp::Scale(curve, static_cast<float>(samples));
  if (mode_ != YMode::kProbability) return;
  double sum = 0;
  for (float& value : curve) value = static_cast<float>(sum += value);
}

void DistributionFitter::Compare(const Distribution& result, std::span<const std::uint32_t> counts) {
  const Columns filled{result.moments.first, std::min(result.moments.last + 1, columns_ - 1)};
  if (filled.first < 0 || filled.Count() <= 0) return;
  const auto filled_part = [&](const auto& values) { return std::span(values).subspan(filled.first, filled.Count()); };

  for (int curve = 0; curve < kCurveCount; ++curve) {
    if (result.curves[curve].empty()) continue;
    comparisons_.deviations_per_cent[curve] =
        DeviationPerCent(filled_part(result.histogram), filled_part(result.curves[curve]));
  }
  if (!laws_.normal) return;
  comparisons_.entropy = EntropyOf(filled_part(counts));
  comparisons_.entropy_quality = EntropyQuality(comparisons_.entropy, result.moments);
}

}  // namespace qelora::histview
