#include "analysis/narrowspec/cepstrum.h"

#include "dsp/power.h"

namespace qelora::narrowspec {
namespace {

// The least powers, as shares of the channel's smallest step.
constexpr float kSpectrumFloor = 1e-14f;
constexpr float kCepstrumFloor = 1e-17f;

}  // namespace

Cepstrum::Cepstrum(int lines, float reference, float min_level)
    : fft_(lines),
      spectrum_scale_{.reference = reference, .power_floor = min_level * kSpectrumFloor},
      cepstrum_scale_{.reference = reference, .power_floor = min_level * kCepstrumFloor} {}

std::vector<float> Cepstrum::Compute(std::span<const float> power) {
  spectrum_scale_.ToLevels(power, fft_.Samples());
  std::vector<float> points(fft_.Length() / 2);
  dsp::Power(fft_.Forward(), points);
  cepstrum_scale_.ToLevels(points, points);
  return points;
}

}  // namespace qelora::narrowspec
