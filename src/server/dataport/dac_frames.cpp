#include "server/dataport/dac_frames.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "qxadc/device_type.h"
#include "server/shared/sample_time.h"

namespace qelora::dataport {
namespace {

// How far ahead of the module a block must start.
constexpr double kShortSampleLeadS = 0.04;
constexpr double kLongSampleLeadS = 0.18;

/// So many frames are stored between two looks at the module.
constexpr std::size_t kFramesPerLook = 128;

constexpr std::uint16_t kOffsetBinaryZero = 0x8000;

/// The output buffer in samples. Frames follow each other without regard to its end.
struct Layout {
  std::int64_t size;
  std::int64_t frame_width;
  std::int64_t read_position;

  std::int64_t Frames() const { return size / frame_width; }
};

/// Of 16 bits; the others have 32.
bool HasShortSamples(const qxadc::DeviceInfoBlock& module) {
  return module.dac_sample_words == 1;
}

/// The output's place in a frame: the outputs that are switched off have none.
int PlaceInFrame(const qxadc::DeviceInfoBlock& module, int output) {
  return std::popcount(module.dac_channel_mask & ((1u << output) - 1));
}

/// How many frames the module plays before it comes to the place of `frame`.
std::int64_t FramesAhead(const Layout& layout, std::int64_t frame) {
  const std::int64_t samples = frame * layout.frame_width - layout.read_position;
  return server::RingPosition(samples, static_cast<std::int32_t>(layout.size)) / layout.frame_width;
}

/// Where a block of `size` frames begins, counted from the output's start. Empty when it comes too late or too early.
std::optional<std::int64_t> FirstFrameIfInTime(const qxadc::DeviceInfoBlock& module, const Layout& layout,
                                               const DacEcho& echo, double end_time_s, std::int64_t size) {
  const auto rate_hz = static_cast<float>(module.dac_rate_hz);
  // Positions in the buffer repeat, so a block that is whole laps off is caught by its time.
  const double lead_frames = (end_time_s - echo.now_s) * rate_hz - static_cast<double>(size);
  if (end_time_s - kShortSampleLeadS <= echo.now_s || lead_frames < 0 || lead_frames >= layout.Frames())
    return std::nullopt;

  const std::int64_t first_frame =
      server::SampleAtTime(end_time_s, rate_hz) - server::SampleAtTime(echo.started_s, rate_hz) - size;
  const std::int64_t ahead = FramesAhead(layout, first_frame);
  const double least_ahead = (HasShortSamples(module) ? kShortSampleLeadS : kLongSampleLeadS) * rate_hz;
  if (first_frame < 0 || static_cast<double>(ahead) < least_ahead || ahead > layout.Frames() / 2) return std::nullopt;
  return first_frame;
}

/// 0 when no count makes a voltage: a guess would be played at full scale once the attenuator opens.
double CountsPerMillivolt(const DacEcho& echo, double attenuation) {
  const double step_mv = echo.millivolts_per_count * attenuation;
  return step_mv > 0 ? 1 / step_mv : 0;
}

template <typename Count>
double Clipped(double counts, double limit) {
  limit = std::clamp<double>(limit, 0, std::numeric_limits<Count>::max());
  return std::isnan(counts) ? 0 : std::clamp(counts, -limit, limit);
}

/// Whether the module still has to come to what lay `ahead` frames before it in the state `before`.
bool IsStillAhead(const qxadc::DeviceInfoBlock& before, const qxadc::DeviceInfoBlock& now, std::int64_t ahead,
                  std::int32_t buffer_words, std::int64_t frame_words) {
  if (now.change_counter != before.change_counter) return false;
  const std::int64_t moved = server::RingPosition(now.dac_position - before.dac_position, buffer_words) / frame_words;
  // Positions repeat, so whole laps show only in the time.
  const double elapsed_s = static_cast<double>(now.current_counter - before.current_counter) /
                           static_cast<double>(std::max<std::int64_t>(1, +now.counter_frequency_hz));
  return moved < ahead && elapsed_s * before.dac_rate_hz < static_cast<double>(buffer_words / frame_words / 2);
}

/// Stores the whole block while `in_time` holds, or leaves silence in its place.
template <typename Count, typename InTime, typename Convert>
bool Store(Count* buffer, const Layout& layout, std::int64_t first_sample, std::span<const float> millivolts,
           InTime in_time, Convert convert) {
  const auto place = [&](std::size_t frame) -> Count& {
    return buffer[(first_sample + static_cast<std::int64_t>(frame) * layout.frame_width) % layout.size];
  };
  std::size_t stored = 0;
  while (in_time()) {
    if (stored == millivolts.size()) return true;
    const std::size_t end = std::min(stored + kFramesPerLook, millivolts.size());
    for (; stored < end; ++stored) place(stored) = convert(millivolts[stored]);
  }
  while (stored > 0) place(--stored) = convert(0);
  return false;
}

}  // namespace

bool WriteDacFrames(std::span<std::int16_t> buffer, const qxadc::DeviceInfoBlock& module, const DacOutput& output,
                    double end_time_s, std::span<const float> millivolts, bool undo_attenuation,
                    const ModuleProbe& probe) {
  const DacEcho& echo = *output.echo;
  const bool is_short = HasShortSamples(module);
  const int words = is_short ? 1 : 2;
  const Layout layout{.size = std::ssize(buffer) / words,
                      .frame_width = std::clamp<int>(module.dac_channel_count, 1, qxadc::kMaxDacOutputs),
                      .read_position = module.dac_position / words};
  if (!(module.dac_rate_hz > 0) || layout.Frames() == 0 || !(module.dac_channel_mask >> output.number & 1))
    return false;
  const std::optional<std::int64_t> first_frame =
      FirstFrameIfInTime(module, layout, echo, end_time_s, std::ssize(millivolts));
  if (!first_frame) return false;

  const std::int64_t ahead = FramesAhead(layout, *first_frame);
  if (ahead + std::ssize(millivolts) > layout.Frames()) millivolts = millivolts.first(layout.Frames() / 2);
  const std::int64_t first_sample = *first_frame * layout.frame_width + PlaceInFrame(module, output.number);
  const double scale = CountsPerMillivolt(echo, undo_attenuation ? module.attenuation[output.number] : 1.0);
  const auto in_time = [&] {
    const std::optional<qxadc::DeviceInfoBlock> now = probe();
    return now &&
           IsStillAhead(module, *now, ahead, static_cast<std::int32_t>(buffer.size()), layout.frame_width * words);
  };
  if (is_short) {
    const std::uint16_t zero = output.type == qxadc::kTypeOffsetBinary ? kOffsetBinaryZero : 0;
    return Store(buffer.data(), layout, first_sample, millivolts, in_time, [&](float value) {
      return static_cast<std::int16_t>(std::lround(Clipped<std::int16_t>(value * scale, echo.full_scale_counts - 1)) ^
                                       zero);
    });
  }
  return Store(reinterpret_cast<std::int32_t*>(buffer.data()), layout, first_sample, millivolts, in_time,
               [&](float value) {
                 return static_cast<std::int32_t>(Clipped<std::int32_t>(value * scale, echo.full_scale_counts));
               });
}

}  // namespace qelora::dataport
