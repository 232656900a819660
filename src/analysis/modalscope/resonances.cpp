#include "analysis/modalscope/resonances.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "dsp/fft.h"
#include "dsp/parabola.h"
#include "dsp/srs.h"
#include "dsp/statistics.h"

namespace qelora::modalscope {
namespace {

/// Of a longer capture, the part that begins shortly before the trigger.
std::vector<double> ShockRecord(std::span<const float> capture, double offset) {
  constexpr std::size_t kLongestRecord = 10'000;
  constexpr std::size_t kBeforeTrigger = 1000;
  if (capture.size() > kLongestRecord) {
    const std::size_t first = std::min(capture.size() / 2 - kBeforeTrigger, capture.size() - kLongestRecord);
    capture = capture.subspan(first, kLongestRecord);
  }
  std::vector<double> record(capture.begin(), capture.end());
  for (double& sample : record) sample -= offset;
  return record;
}

void TakeShockSpectra(const Signals& capture, Analysis& analysis) {
  constexpr double kLowestHz = 2;
  constexpr double kDamping = 0.05;
  dsp::Srs srs(capture.rate_hz, kLowestHz, capture.rate_hz / 4, kDamping);
  analysis.natural_frequencies_hz.emplace(srs.frequencies().begin(), srs.frequencies().begin() + srs.UsableCount());
  for (const Side side : kSides) {
    srs.Compute(ShockRecord(capture.samples[side], capture.means[side]));
    analysis.spectra[side].assign(srs.spectrum().begin(), srs.spectrum().begin() + srs.UsableCount());
  }
}

}  // namespace

std::size_t WindowStart(std::size_t capture_length, double window_percent) {
  constexpr std::size_t kShortestWindow = 3;
  const auto window = static_cast<std::size_t>(capture_length * window_percent / 100);
  return capture_length - std::clamp(window, kShortestWindow, capture_length);
}

std::vector<double> FindPeaks(std::vector<float> amplitudes) {
  std::vector<float>& a = amplitudes;
  const std::size_t last = a.size() - 1;
  std::vector<bool> is_valley(a.size());
  for (std::size_t k = 1; k < last; ++k) {
    is_valley[k] = a[k] <= std::min(a[k - 1], a[k + 1]) && a[k] < std::max(a[k - 1], a[k + 1]);
  }

  std::vector<double> peaks;
  while (peaks.size() < kMostResonances) {
    const std::size_t top = dsp::Maximum(a).index;
    if (top == 0) break;
    const double offset = top < last ? dsp::ParabolaVertex(a[top - 1], a[top], a[top + 1]).offset : 0;
    peaks.push_back(top + (std::isfinite(offset) ? offset : 0));

    std::size_t left = top, right = top;
    while (left > 0 && !is_valley[left]) --left;
    while (right < last && !is_valley[right]) ++right;
    std::fill(a.begin() + left, a.begin() + right + 1, 0.0f);
  }
  return peaks;
}

FrequencyResponse ComputeFrequencyResponse(std::span<const std::complex<float>> reference,
                                           std::span<const std::complex<float>> measured) {
  constexpr double kLargestRatio = 1e6;
  FrequencyResponse response;
  for (std::size_t k = 0; k < reference.size(); ++k) {
    const std::complex<double> input = reference[k], output = measured[k];
    const std::complex<double> cross = input * std::conj(output);
    response.amplitudes.push_back(output == 0.0 ? 0 : std::min(std::abs(output) / std::abs(input), kLargestRatio));
    response.phases_degrees.push_back(cross == 0.0 ? 0 : std::arg(cross) * 180 / std::numbers::pi);
  }
  return response;
}

Analysis AnalyseResonances(const AnalysisRequest& request) {
  const Signals& capture = request.capture;
  const std::size_t count = capture.samples[kReference].size();
  const std::size_t start = WindowStart(count, request.window_percent);
  dsp::RealFft fft(std::bit_floor(4 * count));

  Analysis analysis{.rate_hz = capture.rate_hz};
  Pair<std::vector<std::complex<float>>> lines;
  for (const Side side : kSides) {
    std::vector<float> centred = capture.samples[side];
    for (float& sample : centred) sample = static_cast<float>(sample - capture.means[side]);
    std::copy(centred.begin() + start, centred.end(), fft.Samples().begin() + start);
    const std::span<const std::complex<float>> bins = fft.Forward().first(fft.Length() / 2);
    lines[side].assign(bins.begin(), bins.end());
    // A sine that fills the window reads its amplitude.
    for (const std::complex<float> bin : bins) analysis.spectra[side].push_back(std::abs(bin) * 2 / (count - start));

    const std::span<const float> ringing = std::span(centred).subspan(count / 2, count / 2);
    for (const double line : FindPeaks(analysis.spectra[side])) {
      const double frequency_hz = line * capture.rate_hz / fft.Length();
      analysis.resonances[side].push_back(FitDecay(ringing, capture.rate_hz, frequency_hz, request.noise[side] / 3));
    }
  }
  if (request.wants_shock_spectra) TakeShockSpectra(capture, analysis);
  if (request.wants_response) analysis.response = ComputeFrequencyResponse(lines[kReference], lines[kMeasured]);
  return analysis;
}

}  // namespace qelora::modalscope
