#include "dsp/iir/cascade.h"

#include <algorithm>
#include <array>
#include <cassert>

#include "dsp/convert.h"
#include "dsp/iir/stages.h"
#include "dsp/vectorised.h"

namespace qelora::dsp {
namespace {

/// A block is filtered in chunks that stay in the first-level cache.
constexpr std::size_t kChunkLength = 1024;

/// More stages in one pass would not fit the registers.
constexpr std::size_t kMostStagesInPass = 6;

QELORA_VECTORISED void RunPass(std::span<Cascade::Stage> stages, std::span<double> samples) {
  RunStages<kMostStagesInPass>(stages, samples.data(), samples.size());
}

}  // namespace

Cascade::Cascade(std::span<const Biquad> sections) {
  for (const Biquad& taps : sections) stages_.push_back({taps});
}

void Cascade::Append(const Cascade& next) {
  stages_.insert(stages_.end(), next.stages_.begin(), next.stages_.end());
}

void Cascade::Reset() {
  for (Stage& stage : stages_) stage.delay1 = stage.delay2 = 0;
}

double Cascade::BeginAt(double level) {
  for (Stage& stage : stages_) {
    const Biquad& taps = stage.taps;
    const double weight = 1 + taps.a1 + taps.a2;
    // An integrator would have no such state, but only gets what has no constant.
    const double out = weight != 0 ? level * (taps.b0 + taps.b1 + taps.b2) / weight : 0;
    stage.delay2 = taps.b2 * level - taps.a2 * out;
    stage.delay1 = taps.b1 * level - taps.a1 * out + stage.delay2;
    level = out;
  }
  return level;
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
    if (IsNegligible(stage.delay1, stage.delay2)) stage.delay1 = stage.delay2 = 0;
  }
}

}  // namespace qelora::dsp
