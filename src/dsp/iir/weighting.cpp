#include "dsp/iir/weighting.h"

#include <array>
#include <cmath>

#include "dsp/iir/sections.h"

namespace qelora::dsp {
namespace {

/// A second-order term; a frequency of zero means that the weighting has none.
struct Corner {
  double hz = 0;
  double q = 1;
};

/// The parameters of ISO 8041, whose symbols stand beside them.
struct VibrationWeighting {
  double high_pass_hz;            // f1
  double low_pass_hz;             // f2
  double transition_zero_hz = 0;  // f3
  Corner transition = {};         // f4, Q4
  Corner step_start = {};         // f5, Q5
  Corner step_end = {};           // f6, Q6
  double transition_gain = 1;     // K
  double gain = 1;
};

constexpr double kHandLowHz = 6.309573444801933;       // 10^0.8
constexpr double kHandHighHz = 1258.9254117941675;     // 10^3.1
constexpr double kBuildingLowHz = 0.7943282347242815;  // 10^-0.1

/// In the order of WeightingKind.
constexpr auto kVibrationWeightings = std::to_array<VibrationWeighting>({
    {0.4, 100, 16, {16, 0.55}, {2.5, 0.9}, {4, 0.95}, 1.024, 2.562169859},       // Wb
    {0.4, 100, 8, {8, 0.63}},                                                    // Wc
    {0.4, 100, 2, {2, 0.63}},                                                    // Wd
    {0.4, 100, 1, {1, 0.63}},                                                    // We
    {0.08, 0.63, 0, {0.25, 0.86}, {0.0625, 0.8}, {0.1, 0.8}, 1, 2.544731408},    // Wf
    {kHandLowHz, kHandHighHz, 15.91549431, {15.91549431, 0.64}},                 // Wh
    {0.4, 100, 0, {}, {3.75, 0.91}, {5.32, 0.91}, 1, 2.010587414},               // Wj
    {0.4, 100, 12.5, {12.5, 0.63}, {2.37, 0.91}, {3.35, 0.91}, 1, 1.999153179},  // Wk
    {kBuildingLowHz, 100, 5.68410511, {5.68410511, 0.5}},                        // Wm
    {kHandLowHz, kHandHighHz},                                                   // Fh
    {0.4, 100},                                                                  // Fk
    {0.8, 100},                                                                  // Fm
});
static_assert(kVibrationWeightings.size() == static_cast<std::size_t>(WeightingKind::kA));

// The poles and zeros of the sound weightings, and the gains that give 0 dB at 1 kHz.
constexpr Corner kSoundHighPass{20.6, 0.5};
constexpr Corner kSoundLowPass{12200, 0.5};
constexpr std::array kAHighPassesHz{107.7, 737.9};
constexpr double kBHighPassHz = 158.5;
constexpr double kDHighPassHz = 282.7;
constexpr double kDLowPassHz = 1160;
constexpr double kAGain = 1.2555392181716778;
constexpr double kBGain = 1.0171997740925194;
constexpr double kCGain = 1.0046957403651116;
constexpr double kDGain = 1.31953915823122;

/// The roots of s^2 + linear * s + constant, with s in Hz.
Corner RootsOf(double linear, double constant) {
  const double hz = std::sqrt(constant);
  return {hz, hz / linear};
}

/// Collects the sections of a weighting at one rate, and notes a corner that the rate cannot hold.
class Designer {
 public:
  explicit Designer(double rate_hz) : rate_hz_(rate_hz) {}

  void HighPass(Corner poles) { sections_.push_back(HighPassSection(Require(poles.hz), poles.q)); }

  void FirstOrderHighPass(double hz) { sections_.push_back(FirstOrderHighPassSection(Require(hz))); }

  void LowPass(Corner poles) {
    if (Fits(poles.hz)) sections_.push_back(LowPassSection(poles.hz / rate_hz_, poles.q));
  }

  void FirstOrderLowPass(double hz) {
    if (Fits(hz)) sections_.push_back(FirstOrderLowPassSection(hz / rate_hz_));
  }

  /// One zero over a pair of poles, with gain 1 at 0 Hz.
  void Transition(double zero_hz, Corner poles) { AddOverPoles(Polynom(1, 1 / WarpedRatio(zero_hz, poles.hz)), poles); }

  /// A pair of zeros over a pair of poles, with gain 1 at 0 Hz. Returns its gain at the Nyquist
  /// frequency. Being one section, it needs no poles on the unit circle, which would pile up
  /// rounding errors.
  double Shelf(Corner zeros, Corner poles) {
    const double ratio = WarpedRatio(zeros.hz, poles.hz);
    AddOverPoles(Resonance(zeros.q, ratio), poles);
    return 1 / (ratio * ratio);
  }

  /// The sections with `gain` applied, or none when a corner did not fit.
  std::vector<Biquad> Finish(double gain) {
    if (!realisable_) return {};
    Biquad& first = sections_.front();
    for (double* tap : {&first.b0, &first.b1, &first.b2}) *tap *= gain;
    return sections_;
  }

 private:
  bool Fits(double hz) const { return IsRealisable(hz / rate_hz_); }

  double Require(double hz) {
    realisable_ = realisable_ && Fits(hz);
    return hz / rate_hz_;
  }

  /// Each corner is prewarped by itself, so that both keep their frequencies.
  double WarpedRatio(double hz, double unit_hz) { return Prewarp(Require(hz)) / Prewarp(Require(unit_hz)); }

  void AddOverPoles(const Polynom& numerator, Corner poles) {
    sections_.push_back(DigitalSection({numerator, Resonance(poles.q)}, Require(poles.hz)));
  }

  double rate_hz_;
  std::vector<Biquad> sections_;
  bool realisable_ = true;
};

std::vector<Biquad> DesignVibration(const VibrationWeighting& weighting, Designer design) {
  double gain = weighting.gain * weighting.transition_gain;
  design.HighPass({weighting.high_pass_hz, kButterworthQ});
  design.LowPass({weighting.low_pass_hz, kButterworthQ});
  if (weighting.transition_zero_hz != 0) {
    design.Transition(weighting.transition_zero_hz, weighting.transition);
  } else if (weighting.transition.hz != 0) {
    design.LowPass(weighting.transition);
  }
  if (weighting.step_start.hz != 0) {
    // Above the upward step its gain is (f5 / f6)^2.
    const double gain_above = design.Shelf(weighting.step_start, weighting.step_end);
    gain *= std::pow(weighting.step_start.hz / weighting.step_end.hz, 2) / gain_above;
  }
  return design.Finish(gain);
}

/// A, B and C are one band-pass with two, one or no further high-passes.
std::vector<Biquad> DesignSound(std::span<const double> high_passes_hz, double gain, Designer design) {
  design.HighPass(kSoundHighPass);
  design.LowPass(kSoundLowPass);
  for (const double hz : high_passes_hz) design.FirstOrderHighPass(hz);
  return design.Finish(gain);
}

std::vector<Biquad> DesignD(Designer design) {
  design.FirstOrderHighPass(kDHighPassHz);
  design.FirstOrderLowPass(kDLowPassHz);
  design.Shelf(RootsOf(1039.6, 1037918.48), RootsOf(3424, 9837328));
  return design.Finish(kDGain);
}

}  // namespace

bool CIirFreqCorrectionDouble::SetKind(WeightingKind kind) {
  kind_ = kind;
  return DesignAs(FilterType::kWeighting);
}

std::vector<Biquad> CIirFreqCorrectionDouble::DesignSections() {
  const Designer design(rate());
  switch (kind_) {
    case WeightingKind::kA:
      return DesignSound(kAHighPassesHz, kAGain, design);
    case WeightingKind::kB:
      return DesignSound(std::array{kBHighPassHz}, kBGain, design);
    case WeightingKind::kC:
      return DesignSound({}, kCGain, design);
    case WeightingKind::kD:
      return DesignD(design);
    default:
      const auto row = static_cast<std::size_t>(kind_);
      if (row >= kVibrationWeightings.size()) return {};
      return DesignVibration(kVibrationWeightings[row], design);
  }
}

}  // namespace qelora::dsp
