#include "dsp/iir/octave.h"

#include <algorithm>
#include <array>
#include <numbers>

#include "dsp/iir/elliptic_prototype.h"
#include "dsp/iir/sections.h"

namespace qelora::dsp {
namespace {

using std::numbers::sqrt2;

constexpr double kRippleDb = 0.1;
constexpr double kRatePerLowestCentre = 90;

struct Series {
  double edge_ratio;  ///< Of the upper edge to the centre, and of the centre to the lower edge.
  double attenuation_db;
  /// The nominal centres are `cycles` repetitions of these, each `cycle_ratio` times the last.
  /// Whole hundredths of a hertz keep 315 Hz from becoming 314.999...
  std::array<double, 10> first_centres_centihertz;
  double cycle_ratio;
  int cycles;
};

/// In the order of OctaveFraction.
constexpr auto kSeries = std::to_array<Series>({
    {sqrt2, 70, {100, 200, 400, 800, 1600, 3150, 6300, 12500, 25000, 50000}, 1000, 2},
    {1.122462048309373, 80, {100, 125, 160, 200, 250, 315, 400, 500, 630, 800}, 10, 9},
});

const Series* FindSeries(OctaveFraction fraction) {
  const auto index = static_cast<std::size_t>(fraction);
  return index < kSeries.size() ? &kSeries[index] : nullptr;
}

}  // namespace

std::vector<double> NominalCentresHz(OctaveFraction fraction) {
  const Series* series = FindSeries(fraction);
  if (!series) return {};
  std::vector<double> centres;
  double scale = 1;
  for (int cycle = 0; cycle < series->cycles; ++cycle, scale *= series->cycle_ratio) {
    for (const double first : series->first_centres_centihertz) centres.push_back(first * scale / 100);
  }
  return centres;
}

bool CIirOctaveDouble::SetFraction(OctaveFraction fraction, double centre_hz) {
  fraction_ = fraction;
  centre_hz_ = centre_hz;
  return DesignAs(FilterType::kFractionalOctave);
}

double CIirOctaveDouble::SnapCentre(OctaveFraction fraction, double centre_hz) const {
  const Series* series = FindSeries(fraction);
  if (!series || !(centre_hz > 0)) return 0;
  const double ratio = series->edge_ratio;
  const double lowest_hz = rate() / kRatePerLowestCentre;
  // The upper edge keeps as far from the Nyquist frequency as the lowest lower edge is from zero.
  const double wanted_hz = std::min(centre_hz, (rate() / 2 - lowest_hz / ratio) / ratio);

  double snapped_hz = 0;
  for (const double nominal_hz : NominalCentresHz(fraction)) {
    const bool allowed = nominal_hz >= lowest_hz && nominal_hz <= rate() / (2 * ratio);
    if (allowed && (snapped_hz == 0 || nominal_hz <= wanted_hz)) snapped_hz = nominal_hz;
  }
  return snapped_hz;
}

std::vector<Biquad> CIirOctaveDouble::DesignSections() {
  centre_hz_ = SnapCentre(fraction_, centre_hz_);
  if (centre_hz_ == 0) return {};
  const Series& series = *FindSeries(fraction_);
  const EllipticLimits limits{
      .pass_edge = 1, .stop_edge = sqrt2, .ripple_db = kRippleDb, .attenuation_db = series.attenuation_db};
  std::vector<Biquad> sections;
  for (const bool high_pass : {false, true}) {
    const double edge_hz = high_pass ? centre_hz_ / series.edge_ratio : centre_hz_ * series.edge_ratio;
    if (!IsRealisable(edge_hz / rate())) return {};
    for (const PolynomPair& factor : EllipticPrototype(high_pass, limits)) {
      sections.push_back(DigitalSection(factor, edge_hz / rate()));
    }
  }
  return sections;
}

}  // namespace qelora::dsp
