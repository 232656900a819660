#include "generators/randshake/drive.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "dsp/arithmetic.h"
#include "dsp/statistics.h"
#include "generators/common/control/drive_signals.h"
#include "generators/randshake/equaliser.h"

namespace qelora::randshake {
namespace {

constexpr double kFirstNoiseMv = 1;
/// The converter rounds to its own steps, also upwards.
constexpr double kRoundingMarginMv = 0.5;

}  // namespace

RandomDrive::RandomDrive(const Target& target, std::span<const SINUSINFO> tones, double rate_hz, double most_mv,
                         double level)
    : target_(target),
      rate_hz_(rate_hz),
      most_mv_(std::max(most_mv - kRoundingMarginMv, 0.0)),
      noise_(rate_hz, target.spacing_hz),
      rest_(target.curves.density.size()),
      second_(static_cast<std::size_t>(rate_hz)) {
  for (const float density : target.curves.density) shape_.push_back(density > 0 ? 1 : 0);
  for (const SINUSINFO& row : tones) tones_.push_back({Tone(row)});
  BeginAnew(level);
}

void RandomDrive::BeginAnew(double level) {
  noise_mv_ = level > 0 ? kFirstNoiseMv / std::sqrt(level) : kFirstNoiseMv;
  have_tones_begun_ = false;
  for (FollowedTone& followed : tones_) {
    followed.tone.Quieten();
    followed.answer.Doubt();
    followed.has_arrived = false;
  }
}

std::span<const float> RandomDrive::MakeSecond(double start_s, double level) {
  if (level > 0) {
    noise_mv_ = std::min(noise_mv_, most_mv_ / std::sqrt(level));
    least_level_ = std::min(least_level_, level);
  }
  noise_.Take(shape_, second_);
  dsp::Scale(second_, static_cast<float>(noise_mv_ * std::sqrt(level)));
  for (FollowedTone& followed : tones_) {
    if (have_tones_begun_) followed.tone.AddTo(second_, tone_time_s_, level, NextAmplitude(followed, level));
  }

  const auto most = static_cast<float>(most_mv_);
  const auto is_clipped = [most](float sample) { return std::abs(sample) >= most; };
  clipped_share_ = static_cast<double>(std::ranges::count_if(second_, is_clipped)) / rate_hz_;
  shaker::ClipTo(second_, most);

  seconds_.push_back({start_s, level, tone_time_s_});
  if (seconds_.size() > Tone::kRememberedSeconds) seconds_.pop_front();
  if (have_tones_begun_) ++tone_time_s_;
  return second_;
}

RandomDrive::Heard RandomDrive::HeardBetween(double from_s, double to_s) const {
  return {LevelAt(std::midpoint(from_s, to_s)), SecondAt(from_s).tone_time_s, SecondAt(to_s).tone_time_s};
}

double RandomDrive::Shortfall(std::span<const float> control, const Heard& heard) const {
  std::vector<float> noise(control.begin(), control.end());
  std::vector<float> heard_target = target_.curves.density;
  for (const LineRange& range : LinesUnderTones(heard)) {
    for (int line = range.first; line < range.end; ++line) {
      noise[line] = static_cast<float>(heard.level * std::exchange(heard_target[line], 0));
    }
  }
  if (target_.RmsOf(heard_target) == 0) return ShortfallByTones();
  return std::sqrt(heard.level) * target_.preview.rms_g / target_.RmsOf(noise);
}

void RandomDrive::Equalise(std::span<const float> control, const Heard& heard) {
  EqualiseDriveShape(control, target_.curves.density, heard.level, LinesUnderTones(heard), shape_);
}

RandomDrive::Second RandomDrive::SecondAt(double time_s) const {
  for (auto second = seconds_.rbegin(); second != seconds_.rend(); ++second) {
    if (second->start_s <= time_s) return {time_s, second->level, second->tone_time_s + time_s - second->start_s};
  }
  return {time_s};
}

}  // namespace qelora::randshake
