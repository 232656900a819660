#pragma once

#include <cstddef>
#include <cstdint>

#include "dsp/iir/octave.h"
#include "dsp/iir/weighting.h"

namespace qelora::filtration {

/// The numbers are stored in settings.
enum class Mode : std::int32_t {
  kDoubleDifferentiation,
  kDifferentiation,
  kLinear,
  kIntegration,
  kDoubleIntegration,
};

/// What a filter does to its source. It is a part of the stored record.
struct Stages {
  /// With both passes on they make a band-pass, or else a band-stop.
  bool IsBandPass() const { return low_pass_hz > high_pass_hz; }

  bool operator==(const Stages&) const = default;

  Mode mode = Mode::kLinear;
  std::uint8_t low_pass_on = 0;
  double low_pass_hz = 1000;
  std::uint8_t high_pass_on = 0;
  double high_pass_hz = 1000;
  std::uint8_t envelope_on = 0;
  double envelope_time_s = 1;
  std::uint8_t weighting_on = 0;
  dsp::WeightingKind weighting_kind = dsp::WeightingKind::kWb;
  std::uint8_t octave_on = 0;
  dsp::OctaveFraction octave_fraction = dsp::OctaveFraction::kOctave;
  double octave_centre_hz = 1000;
};
static_assert(sizeof(Stages) == 72);
static_assert(offsetof(Stages, low_pass_on) == 4 && offsetof(Stages, high_pass_on) == 16);
static_assert(offsetof(Stages, weighting_kind) == 52 && offsetof(Stages, octave_fraction) == 60);

/// How integration scales the source's unit.
enum class UnitClass { kPlain, kMetresToMillimetres, kGToMillimetres };

/// Such a source is published unfiltered.
constexpr bool IsSlow(double rate_hz) {
  return !(rate_hz >= 1);
}

}  // namespace qelora::filtration
