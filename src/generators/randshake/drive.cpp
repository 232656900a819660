#include "generators/randshake/drive.h"

#include <algorithm>
#include <cmath>

#include "dsp/arithmetic.h"
#include "dsp/statistics.h"
#include "generators/common/control/drive_signals.h"
#include "generators/randshake/equaliser.h"

namespace qelora::randshake {
namespace {

constexpr double kFirstNoiseMv = 1;
/// The converter rounds to its own steps, also upwards.
constexpr double kRoundingMarginMv = 0.5;
/// Hum that gives more of what is due on a line has the noise turned down there, and up on the lines beside it.
constexpr double kMostHumShare = 0.25;
/// Further than any spectrum reaches back.
constexpr std::size_t kRememberedSeconds = 10;

}  // namespace

RandomDrive::RandomDrive(const Target& target, std::span<const SINUSINFO> tones, double rate_hz, double most_mv,
                         double level)
    : target_(target),
      tone_rows_(tones.begin(), tones.end()),
      rate_hz_(rate_hz),
      most_mv_(std::max(most_mv - kRoundingMarginMv, 0.0)),
      noise_(rate_hz, target.spacing_hz),
      noise_mv_(level > 0 ? kFirstNoiseMv / std::sqrt(level) : kFirstNoiseMv),
      rest_(target.curves.density.size()),
      second_(static_cast<std::size_t>(rate_hz)) {
  for (const float density : target.curves.density) shape_.push_back(density > 0 ? 1 : 0);
}

void RandomDrive::BeginTones() {
  for (const SINUSINFO& row : tone_rows_) tones_.emplace_back(row);
  tone_time_s_ = 0;
}

std::span<const float> RandomDrive::MakeSecond(double start_s, double level) {
  if (level > 0) {
    noise_mv_ = std::min(noise_mv_, most_mv_ / std::sqrt(level));
    least_level_ = std::min(least_level_, level);
  }
  noise_.Take(shape_, second_);
  dsp::Scale(second_, static_cast<float>(noise_mv_ * std::sqrt(level)));
  for (Tone& tone : tones_) {
    const std::optional<double> now = DrivePerAnswer(tone.FrequencyAt(tone_time_s_));
    const std::optional<double> next = DrivePerAnswer(tone.FrequencyAt(tone_time_s_ + 1));
    if (now && next) tone.FollowShaker(*next / *now);
    tone.AddTo(second_, rate_hz_, tone_time_s_, level);
  }

  const auto most = static_cast<float>(most_mv_);
  const auto is_clipped = [most](float sample) { return std::abs(sample) >= most; };
  clipped_share_ = static_cast<double>(std::ranges::count_if(second_, is_clipped)) / rate_hz_;
  shaker::ClipTo(second_, most);

  settings_.push_back({start_s, level, tone_time_s_});
  if (settings_.size() > kRememberedSeconds) settings_.pop_front();
  if (!tones_.empty()) ++tone_time_s_;
  return second_;
}

RandomDrive::Setting RandomDrive::SettingAt(double time_s) const {
  for (auto setting = settings_.rbegin(); setting != settings_.rend(); ++setting) {
    if (setting->start_s <= time_s) return {time_s, setting->level, setting->tone_time_s + time_s - setting->start_s};
  }
  return {time_s};
}

double RandomDrive::Shortfall(std::span<const float> control, const Setting& heard) const {
  std::vector<float> noise(control.begin(), control.end());
  for (const LineRange& window : ToneWindows(heard)) {
    for (int line = window.first; line < window.end; ++line) {
      noise[line] = static_cast<float>(heard.level * target_.curves.density[line]);
    }
  }
  return std::sqrt(heard.level) * target_.preview.rms_g / target_.RmsOf(noise);
}

void RandomDrive::Equalise(std::span<const float> control, const Setting& heard) {
  EqualiseDriveShape(control, target_.curves.density, heard.level, ToneWindows(heard), shape_);
}

void RandomDrive::CorrectTones(std::span<const float> control, const Setting& heard) {
  const std::span<const float> density = target_.curves.density;
  const std::vector<LineRange> windows = ToneWindows(heard);
  for (std::size_t index = 0; index < tones_.size(); ++index) {
    const double rest = dsp::Sum(windows[index].Of(control)) - heard.level * dsp::Sum(windows[index].Of(density));
    tones_[index].Correct(rest * target_.spacing_hz, heard.level, most_mv_);
  }
}

std::optional<double> RandomDrive::DrivePerAnswer(double hz) const {
  constexpr int kReach = 2;  // A single line scatters too much.
  const int centre = static_cast<int>(std::min(hz / target_.spacing_hz + 0.5, 1e6));
  double sum = 0;
  int count = 0;
  for (int line = std::max(centre - kReach, target_.first_line); line <= std::min(centre + kReach, target_.last_line);
       ++line) {
    const double density = target_.curves.density[line];
    if (!(density > 0)) continue;
    if (rest_[line] > kMostHumShare * least_level_ * density) return std::nullopt;
    sum += shape_[line] / std::sqrt(density);
    ++count;
  }
  return count > 0 ? std::optional(sum / count) : std::nullopt;
}

std::vector<LineRange> RandomDrive::ToneWindows(const Setting& heard) const {
  std::vector<LineRange> windows;
  for (const Tone& tone : tones_) {
    windows.push_back(tone.WindowAt(heard.tone_time_s, static_cast<int>(shape_.size()), target_.spacing_hz));
  }
  return windows;
}

}  // namespace qelora::randshake
