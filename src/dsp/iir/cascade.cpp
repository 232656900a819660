#include "dsp/iir/cascade.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>

#include "dsp/convert.h"
#include "dsp/vectorised.h"

namespace qelora::dsp {
namespace {

/// A block is filtered in chunks that stay in the first-level cache.
constexpr std::size_t kChunkLength = 1024;

/// Memory that has decayed below this is cleared after each chunk. Left alone it would settle
/// among the denormal numbers, on which many processors are a hundred times slower.
constexpr double kNegligible = 1e-100;

/// More stages in one pass would not fit the registers.
constexpr std::size_t kMostStagesInPass = 6;

/// Runs several stages in one pass over the samples. A single recursion leaves the processor
/// waiting for its last result; here the other stages fill that time.
template <std::size_t kStages>
void RunStages(std::span<Cascade::Stage> stages, std::span<double> samples) {
  if constexpr (kStages > 1) {
    if (stages.size() < kStages) return RunStages<kStages - 1>(stages, samples);
  }
  std::array<Cascade::Stage, kStages> local;
  for (std::size_t i = 0; i < kStages; ++i) local[i] = stages[i];
  for (double& sample : samples) {
    double x = sample;
#pragma GCC unroll 8
    for (auto& [taps, delay1, delay2] : local) {
      const double y = taps.b0 * x + delay1;
      delay1 = taps.b1 * x + delay2 - taps.a1 * y;
      delay2 = taps.b2 * x - taps.a2 * y;
      x = y;
    }
    sample = x;
  }
  for (std::size_t i = 0; i < kStages; ++i) stages[i] = local[i];
}

QELORA_VECTORISED void RunPass(std::span<Cascade::Stage> stages, std::span<double> samples) {
  RunStages<kMostStagesInPass>(stages, samples);
}

}  // namespace

Cascade::Cascade(std::span<const Biquad> sections) {
  for (const Biquad& taps : sections) stages_.push_back({taps});
}

void Cascade::Process(std::span<const double> in, std::span<double> out) {
  assert(out.size() >= in.size());
  if (in.data() != out.data()) std::ranges::copy(in, out.begin());
  for (std::size_t start = 0; start < in.size(); start += kChunkLength) {
    ProcessChunk(out.subspan(start, std::min(kChunkLength, in.size() - start)));
  }
}

void Cascade::Process(std::span<const float> in, std::span<float> out) {
  std::array<double, kChunkLength> buffer;
  for (std::size_t start = 0; start < in.size(); start += kChunkLength) {
    const auto chunk = std::span(buffer).first(std::min(kChunkLength, in.size() - start));
    Convert(in.subspan(start, chunk.size()), chunk);
    ProcessChunk(chunk);
    Convert(chunk, out.subspan(start));
  }
}

void Cascade::ProcessChunk(std::span<double> samples) {
  for (std::size_t first = 0; first < stages_.size(); first += kMostStagesInPass) {
    RunPass(std::span(stages_).subspan(first), samples);
  }
  for (Stage& stage : stages_) {
    if (std::abs(stage.delay1) + std::abs(stage.delay2) < kNegligible) stage.delay1 = stage.delay2 = 0;
  }
}

}  // namespace qelora::dsp
