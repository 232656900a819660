#include "generators/sweepshake/drive.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "server/dataport/codes.h"

namespace qelora::sweepshake {
namespace {

constexpr double kTwoPi = 2 * std::numbers::pi;
constexpr double kBlockS = 0.5;
constexpr double kFadeS = 0.2;
constexpr double kWritePeriodS = 0.095;
constexpr double kLeadStepS = 0.1;
/// Over 6 s, which is more than the longest lead and measurement.
constexpr std::size_t kRememberedBlocks = 64;
constexpr double kMostLeadS = shaker::Output::kMostAheadS - kBlockS - kFadeS - kLeadStepS;

/// A unit vector that is turned by multiplying: a tenth of the work of a sine and a cosine for each sample.
struct Phasor {
  explicit Phasor(double angle) : cosine(std::cos(angle)), sine(std::sin(angle)) {}

  void Turn(const Phasor& by) {
    const double turned_cosine = cosine * by.cosine - sine * by.sine;
    sine = sine * by.cosine + cosine * by.sine;
    cosine = turned_cosine;
  }

  double cosine;
  double sine;
};

}  // namespace

SweepDrive::SweepDrive(shaker::Port& port, shaker::Output& output, double amplitude_mv)
    : port_(port),
      output_(output),
      amplitude_mv_(amplitude_mv),
      echo_rate_hz_(std::max(port.Rate(port.Echo()), 1 / kBlockS)),
      ratio_(std::max(1L, std::lround(output.Rate() / echo_rate_hz_))),
      reference_sine_(static_cast<std::size_t>(kBlockS * echo_rate_hz_)),
      reference_cosine_(reference_sine_.size()),
      block_(reference_sine_.size() * ratio_),
      fade_(static_cast<std::size_t>(kFadeS * static_cast<double>(ratio_) * echo_rate_hz_)) {}

int SweepDrive::Queue(double frequency_hz, double test_s) {
  const std::optional<double> now_s = output_.Time();
  if (!now_s || std::abs(*now_s - last_write_s_) < kWritePeriodS) return shaker::Output::kHeld;

  // After a delay or a short pause the block starts earlier, where it still joins the queue.
  const std::optional<double> queued_s = output_.DriveEnd();
  const bool can_join = queued_s > *now_s + shaker::Output::kLeastLeadS;
  const double wanted_start_s = can_join ? std::min(*now_s + lead_s_, *queued_s) : *now_s + lead_s_;
  const std::int64_t echo_sample = std::llround(wanted_start_s * echo_rate_hz_);
  const double start_s = static_cast<double>(echo_sample) / echo_rate_hz_;

  Glide glide = Continued(glides_.back(), echo_sample * static_cast<std::int64_t>(ratio_));
  glide.step_change = (kTwoPi * frequency_hz / output_.Rate() - glide.step) / static_cast<double>(block_.size());
  glide.test_s_change = (test_s - glide.test_s) / static_cast<double>(block_.size());
  Synthesise(glide);
  const int code = output_.Continue(start_s, block_, fade_);
  if (code == dataport::WriteCode::kOutOfTime) lead_s_ = std::min(lead_s_ + kLeadStepS, kMostLeadS);
  if (code != shaker::Output::kHeld) last_write_s_ = *now_s;

  if (output_.DriveEnd() && output_.DriveEnd() != queued_s) {  // The block is in, even if its fade is not.
    glides_.push_back(glide);
    if (glides_.size() > kRememberedBlocks) glides_.pop_front();
    references_.Publish(port_, start_s, reference_sine_, reference_cosine_);
  }
  return code;
}

double SweepDrive::FrequencyAt(double time_s) const {
  return PlayingAt(time_s).step * output_.Rate() / kTwoPi;
}

double SweepDrive::TestTimeAt(double time_s) const {
  return PlayingAt(time_s).test_s;
}

double SweepDrive::QueuedSeconds() const {
  const std::optional<double> now_s = output_.Time();
  const std::optional<double> end_s = output_.DriveEnd();
  return now_s && end_s ? std::max(*end_s + kFadeS - *now_s, 0.0) : 0;
}

SweepDrive::Glide SweepDrive::Continued(const Glide& block, std::int64_t sample) const {
  const auto passed = static_cast<double>(std::max<std::int64_t>(sample - block.start, 0));
  const double gliding = std::min(passed, static_cast<double>(block_.size()));
  const double step = block.step + gliding * block.step_change;
  const double turned = gliding * (block.step + block.step_change * (gliding + 1) / 2) + (passed - gliding) * step;
  return {.start = sample,
          .phase = std::fmod(block.phase + turned, kTwoPi),
          .step = step,
          .test_s = block.test_s + gliding * block.test_s_change};
}

SweepDrive::Glide SweepDrive::PlayingAt(double time_s) const {
  const std::int64_t sample = std::llround(time_s * output_.Rate());
  auto playing = glides_.rbegin();
  while (playing->start > sample && std::next(playing) != glides_.rend()) ++playing;
  return Continued(*playing, sample);
}

void SweepDrive::Synthesise(const Glide& glide) {
  Phasor wave(glide.phase);
  Phasor step(glide.step);
  const Phasor step_change(glide.step_change);
  auto sample = block_.begin();
  for (std::size_t index = 0; index < reference_sine_.size(); ++index) {
    reference_sine_[index] = static_cast<float>(amplitude_mv_ * wave.sine);
    reference_cosine_[index] = static_cast<float>(amplitude_mv_ * wave.cosine);
    for (std::size_t i = 0; i < ratio_; ++i) {
      *sample++ = static_cast<float>(amplitude_mv_ * wave.sine);
      step.Turn(step_change);
      wave.Turn(step);
    }
  }
  const double fade_step_mv = amplitude_mv_ / static_cast<double>(fade_.size());
  for (std::size_t i = 0; i < fade_.size(); ++i) {
    fade_[i] = static_cast<float>(fade_step_mv * static_cast<double>(fade_.size() - 1 - i) * wave.sine);
    wave.Turn(step);
  }
}

}  // namespace qelora::sweepshake
