// Several cascades side by side, each in one lane of a vector.

#include <algorithm>
#include <array>
#include <cstring>

#include "dsp/iir/cascade.h"
#include "dsp/iir/stages.h"
#include "dsp/vectorised.h"

namespace qelora::dsp {
namespace {

constexpr std::size_t kWidth = Cascade::kChannelsTogether;
/// One sample of every channel.
using Frame [[gnu::vector_size(kWidth * sizeof(double))]] = double;
using Quad [[gnu::vector_size(4 * sizeof(double))]] = double;

/// So many frames stay in the first-level cache.
constexpr std::size_t kFramesInChunk = 256;
/// More would not fit the registers.
constexpr std::size_t kMostLaneStages = 4;
/// Fewer channels are filtered sooner one after another.
constexpr std::size_t kFewestTogether = 3;

struct alignas(sizeof(Frame)) LaneStage {
  struct {
    Frame b0, b1, b2, a1, a2;
  } taps;
  Frame delay1;
  Frame delay2;
};

using Rows = std::array<double*, 4>;

/// Copies four values from each of four rows, so that rows become columns.
void Transpose(const Rows& from, const Rows& to) {
  Quad in[4];
#pragma GCC unroll 4
  for (std::size_t row = 0; row < 4; ++row) std::memcpy(&in[row], from[row], sizeof(Quad));
  const Quad upper_even = __builtin_shufflevector(in[0], in[1], 0, 4, 2, 6);
  const Quad upper_odd = __builtin_shufflevector(in[0], in[1], 1, 5, 3, 7);
  const Quad lower_even = __builtin_shufflevector(in[2], in[3], 0, 4, 2, 6);
  const Quad lower_odd = __builtin_shufflevector(in[2], in[3], 1, 5, 3, 7);
  const Quad out[4] = {__builtin_shufflevector(upper_even, lower_even, 0, 1, 4, 5),
                       __builtin_shufflevector(upper_odd, lower_odd, 0, 1, 4, 5),
                       __builtin_shufflevector(upper_even, lower_even, 2, 3, 6, 7),
                       __builtin_shufflevector(upper_odd, lower_odd, 2, 3, 6, 7)};
#pragma GCC unroll 4
  for (std::size_t row = 0; row < 4; ++row) std::memcpy(to[row], &out[row], sizeof(Quad));
}

enum class Direction { kIntoFrames, kOutOfFrames };

template <Direction kDirection>
void Exchange(const std::array<double*, kWidth>& channels, double* frames, std::size_t count) {
  const std::size_t in_quads = count - count % 4;
  for (std::size_t lane = 0; lane < kWidth; lane += 4) {
    const Rows starts{channels[lane], channels[lane + 1], channels[lane + 2], channels[lane + 3]};
    for (std::size_t n = 0; n < in_quads; n += 4) {
      double* const corner = frames + n * kWidth + lane;
      const Rows in_channels{starts[0] + n, starts[1] + n, starts[2] + n, starts[3] + n};
      const Rows in_frames{corner, corner + kWidth, corner + 2 * kWidth, corner + 3 * kWidth};
      kDirection == Direction::kIntoFrames ? Transpose(in_channels, in_frames) : Transpose(in_frames, in_channels);
    }
  }
  for (std::size_t n = in_quads; n < count; ++n) {
    for (std::size_t lane = 0; lane < kWidth; ++lane) {
      if (kDirection == Direction::kIntoFrames) frames[n * kWidth + lane] = channels[lane][n];
      if (kDirection == Direction::kOutOfFrames) channels[lane][n] = frames[n * kWidth + lane];
    }
  }
}

QELORA_VECTORISED void RunChunk(std::span<LaneStage> stages, const std::array<double*, kWidth>& channels,
                                std::size_t count) {
  alignas(sizeof(Frame)) Frame frames[kFramesInChunk];
  Exchange<Direction::kIntoFrames>(channels, reinterpret_cast<double*>(frames), count);
  for (std::size_t first = 0; first < stages.size(); first += kMostLaneStages) {
    RunStages<kMostLaneStages>(stages.subspan(first), frames, count);
  }
  Exchange<Direction::kOutOfFrames>(channels, reinterpret_cast<double*>(frames), count);
}

void Load(LaneStage& lanes, std::size_t lane, const Cascade::Stage& stage) {
  lanes.taps.b0[lane] = stage.taps.b0;
  lanes.taps.b1[lane] = stage.taps.b1;
  lanes.taps.b2[lane] = stage.taps.b2;
  lanes.taps.a1[lane] = stage.taps.a1;
  lanes.taps.a2[lane] = stage.taps.a2;
  lanes.delay1[lane] = stage.delay1;
  lanes.delay2[lane] = stage.delay2;
}

void ClearNegligible(LaneStage& stage) {
  for (std::size_t lane = 0; lane < kWidth; ++lane) {
    if (IsNegligible(stage.delay1[lane], stage.delay2[lane])) stage.delay1[lane] = stage.delay2[lane] = 0;
  }
}

}  // namespace

void Cascade::ProcessTogether(std::span<const Channel> channels) {
  while (!channels.empty()) {
    const Channel& leader = channels.front();
    const std::span candidates = channels.first(std::min(channels.size(), kWidth));
    const auto stranger = std::ranges::find_if(candidates, [&](const Channel& channel) {
      return channel.samples.size() != leader.samples.size() || channel.filter->size() != leader.filter->size();
    });
    const std::span group(candidates.begin(), stranger);
    if (group.size() >= kFewestTogether) {
      for (std::size_t first = 0; first < leader.filter->size(); first += kStagesInLanes) ProcessInLanes(group, first);
    } else {
      for (const auto& [filter, samples] : group) filter->Process(samples, samples);
    }
    channels = channels.subspan(group.size());
  }
}

void Cascade::ProcessInLanes(std::span<const Channel> group, std::size_t first_stage) {
  // The lanes that are left over repeat the last channel, and write the same results to it.
  const auto channel_in = [&](std::size_t lane) -> const Channel& { return group[std::min(lane, group.size() - 1)]; };
  std::array<LaneStage, kStagesInLanes> room;
  const std::span stages = std::span(room).first(std::min(room.size(), group.front().filter->size() - first_stage));
  for (std::size_t lane = 0; lane < kWidth; ++lane) {
    for (std::size_t i = 0; i < stages.size(); ++i) {
      Load(stages[i], lane, channel_in(lane).filter->stages_[first_stage + i]);
    }
  }

  const std::size_t length = group.front().samples.size();
  for (std::size_t start = 0; start < length; start += kFramesInChunk) {
    std::array<double*, kWidth> chunks;
    for (std::size_t lane = 0; lane < kWidth; ++lane) chunks[lane] = &channel_in(lane).samples[start];
    RunChunk(stages, chunks, std::min(kFramesInChunk, length - start));
    std::ranges::for_each(stages, ClearNegligible);
  }

  for (std::size_t lane = 0; lane < group.size(); ++lane) {
    for (std::size_t i = 0; i < stages.size(); ++i) {
      Stage& stage = group[lane].filter->stages_[first_stage + i];
      stage.delay1 = stages[i].delay1[lane];
      stage.delay2 = stages[i].delay2[lane];
    }
  }
}

}  // namespace qelora::dsp
