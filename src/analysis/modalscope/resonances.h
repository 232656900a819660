#pragma once

#include <complex>
#include <optional>
#include <span>
#include <vector>

#include "analysis/modalscope/decay_fit.h"
#include "analysis/modalscope/worker.h"

namespace qelora::modalscope {

inline constexpr int kMostResonances = 15;

struct AnalysisRequest {
  Signals capture = {};
  /// The deviations of the noise; a decay is followed down to a third of them.
  Pair<double> noise = {};
  double window_percent = 50;
  bool wants_shock_spectra = false;
  bool wants_response = false;
};

/// On the lines of the amplitude spectrum.
struct FrequencyResponse {
  /// Measured over reference.
  std::vector<float> amplitudes;
  /// Reference minus measured.
  std::vector<float> phases_degrees;
};

struct Analysis {
  double rate_hz = 1;
  /// Amplitude spectra, whose lines share 0 Hz to half the rate evenly, or shock response spectra.
  Pair<std::vector<float>> spectra = {};
  /// Only of shock response spectra. Below 8 Hz of rate they have none.
  std::optional<std::vector<float>> natural_frequencies_hz = {};
  /// The highest peak first.
  Pair<std::vector<Resonance>> resonances = {};
  std::optional<FrequencyResponse> response = {};
};

/// The first sample of the end of a capture from which the spectra are taken.
std::size_t WindowStart(std::size_t capture_length, double window_percent);

/// The highest peaks as fractional lines, each without the lobes of those before. One at line 0 ends the search.
std::vector<double> FindPeaks(std::vector<float> amplitudes);

FrequencyResponse ComputeFrequencyResponse(std::span<const std::complex<float>> reference,
                                           std::span<const std::complex<float>> measured);

/// The capture has its trigger in the middle, and at least ten samples.
Analysis AnalyseResonances(const AnalysisRequest& request);

}  // namespace qelora::modalscope
