#include "dsp/iir/calculus.h"

#include <algorithm>

#include "dsp/iir/sections.h"

namespace qelora::dsp {
namespace {

using enum FilterType;

constexpr double kDcCornerHz = 1.0 / 30;
constexpr double kLowestDcCorner = 1e-5;
/// Above 25 kHz the corner must not rise further: it would take slow machines' vibrations for a constant.
constexpr double kHighestDcCornerHz = 0.25;

/// The suite's g is 9.807 as a float, not the standard 9.80665.
constexpr double kMillimetresPerG = 1000.0 * 9.807f;
constexpr double kMillimetresPerMetre = 1000;

std::vector<Biquad> DcRemoval(double rate_hz) {
  const double corner = std::min(std::max(kDcCornerHz / rate_hz, kLowestDcCorner), kHighestDcCornerHz / rate_hz);
  if (!IsRealisable(corner)) return {};
  const Biquad section = HighPassSection(corner, kButterworthQ);
  return {section, section};
}

double UnitGain(FilterType type) {
  switch (type) {
    case kIntegralOfG:
    case kSingleChainOfG:
    case kDoubleChainOfG:
      return kMillimetresPerG;
    case kIntegralOfMetres:
    case kSingleChainOfMetres:
    case kDoubleChainOfMetres:
      return kMillimetresPerMetre;
    default:
      return 1;
  }
}

Biquad Integral(double gain, double rate_hz) {
  const double half_step = gain / (2 * rate_hz);
  return {.b0 = half_step, .b1 = half_step, .a1 = -1};
}

}  // namespace

bool CIirFiltrNoDCDouble::Create(FilterType type, double /*frequency_hz*/) {
  return type == kDcRemoval ? DesignAs(type) : Refuse();
}

std::vector<Biquad> CIirFiltrNoDCDouble::DesignSections() {
  return DcRemoval(rate());
}

bool CIirFiltrSimpleDouble::Create(FilterType type, double /*frequency_hz*/) {
  const bool simple = type == kPassThrough || (type >= kFirstDerivative && type <= kIntegralOfMetres);
  return simple ? DesignAs(type) : Refuse();
}

std::vector<Biquad> CIirFiltrSimpleDouble::DesignSections() {
  const double rate_squared = rate() * rate();
  switch (type()) {
    case kPassThrough:
      return {Biquad{}};
    case kFirstDerivative:
      return {Biquad{.b0 = rate() / 2, .b2 = -rate() / 2}};
    case kSecondDerivative:
      return {Biquad{.b0 = rate_squared, .b1 = -2 * rate_squared, .b2 = rate_squared}};
    default:
      return {Integral(UnitGain(type()), rate())};
  }
}

bool CIirFiltrSmartIntDouble::SetMode(FilterType type) {
  return type >= kSingleChain && type <= kDoubleChainOfMetres ? DesignAs(type) : Refuse();
}

std::vector<Biquad> CIirFiltrSmartIntDouble::DesignSections() {
  const std::vector<Biquad> dc_removal = DcRemoval(rate());
  if (dc_removal.empty()) return {};
  std::vector<Biquad> chain = dc_removal;
  const auto integrate = [&](double gain) {
    chain.push_back(Integral(gain, rate()));
    chain.insert(chain.end(), dc_removal.begin(), dc_removal.end());
  };
  integrate(UnitGain(type()));
  if (type() >= kDoubleChain) integrate(1);
  return chain;
}

}  // namespace qelora::dsp
