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
/// One spectrum scatters too much to be followed line by line, so the first answer is averaged over so much to each
/// side.
constexpr double kFirstReachHz = 12;
/// Of the mean power. What answers less may be no more than the sensor's noise.
constexpr double kLeastFirstGain = 0.01;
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
  TrustShape();
  BeginAnew(level);
}

void RandomDrive::BeginAnew(double level) {
  noise_mv_ = level > 0 ? kFirstNoiseMv / std::sqrt(level) : kFirstNoiseMv;
  shape_ = trusted_shape_;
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

  seconds_.push_back({start_s, level, tone_time_s_, NoiseNow()});
  if (seconds_.size() > Tone::kRememberedSeconds) seconds_.pop_front();
  if (have_tones_begun_) ++tone_time_s_;
  return second_;
}

RandomDrive::Heard RandomDrive::HeardBetween(double from_s, double to_s) const {
  Heard heard{LevelAt(std::midpoint(from_s, to_s)), std::vector<float>(shape_.size()), SecondAt(from_s).tone_time_s,
              SecondAt(to_s).tone_time_s};
  double time_s = from_s;
  for (std::size_t index = 0; index < seconds_.size(); ++index) {
    const double end_s = index + 1 < seconds_.size() ? std::min(seconds_[index + 1].start_s, to_s) : to_s;
    if (end_s <= time_s) continue;
    dsp::Accumulate(heard.noise, 1, seconds_[index].noise, static_cast<float>((end_s - time_s) / (to_s - from_s)));
    time_s = end_s;
  }
  return heard;
}

std::vector<float> RandomDrive::AsDrivenNow(std::span<const float> control, const Heard& heard) const {
  std::vector<float> expected(control.begin(), control.end());
  const std::vector<float> noise = NoiseNow();
  for (int line = target_.first_line; line <= target_.last_line; ++line) {
    if (heard.noise[line] > 0) expected[line] *= noise[line] / heard.noise[line];
  }
  return expected;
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

void RandomDrive::EqualiseAtOnce(std::span<const float> control, const Heard& heard) {
  const int reach = std::max(1, static_cast<int>(std::lround(kFirstReachHz / target_.spacing_hz)));
  const auto gain_between = [&](int first, int last) {
    double answer = 0;
    double noise = 0;
    for (int line = std::max(first, target_.first_line); line <= std::min(last, target_.last_line); ++line) {
      if (heard.noise[line] > 0) answer += std::max(control[line] - rest_[line], 0.0f);
      noise += heard.noise[line];
    }
    return noise > 0 ? answer / noise : 0;
  };
  const double least = kLeastFirstGain * gain_between(target_.first_line, target_.last_line);
  if (!(least > 0)) return;
  for (int line = target_.first_line; line <= target_.last_line; ++line) {
    const double gain = std::max(gain_between(line - reach, line + reach), least);
    shape_[line] = static_cast<float>(std::sqrt(target_.curves.density[line] / gain));
  }
  NormaliseDriveShape(shape_);
  noise_.DropRest();
}

RandomDrive::Second RandomDrive::SecondAt(double time_s) const {
  for (auto second = seconds_.rbegin(); second != seconds_.rend(); ++second) {
    if (second->start_s <= time_s) return {time_s, second->level, second->tone_time_s + time_s - second->start_s};
  }
  return {time_s};
}

std::vector<float> RandomDrive::NoiseNow() const {
  std::vector<float> noise = shape_;
  dsp::Square(noise);
  if (const double sum = dsp::Sum(noise); sum > 0) dsp::Scale(noise, static_cast<float>(noise_mv_ * noise_mv_ / sum));
  return noise;
}

}  // namespace qelora::randshake
