#include "measurements/Listener/player.h"

namespace qelora::listener {
namespace {

/// Three blocks, so that one may come a block late without a gap.
constexpr double kOutputBufferS = 0.3;
/// When the next block is older than this, playing jumps to the present.
constexpr double kMostLagS = 0.5;

}  // namespace

bool Player::Start(int channel, const frame::ChannelInfo& info) {
  const PlayFormat format = FormatFor(info.rate_hz);
  // A whole number of steps, so that the samples played are evenly spaced across blocks.
  reader_.Prepare({.channels = {channel}, .step = format.length * format.step, .start = frame::StartRule::kNow});
  interruption_ = {};
  // A device may admit only one user.
  output_.reset();
  output_ = platform::SoundOutput::Open({.rate_hz = format.rate_hz}, kOutputBufferS);
  if (!output_) return false;
  reader_.Start([this, format, level = info.max_level](const frame::Block& block) { Play(block, format, level); });
  return true;
}

void Player::Play(const frame::Block& block, const PlayFormat& format, float max_level) {
  const std::int16_t previous = sound_.empty() ? 0 : sound_.back();
  sound_.resize(block.samples[0].size() / format.step);
  stretched_.resize(sound_.size() * format.stretch);
  ToSound(block.samples[0], format.step, max_level, loudness_, sound_);
  Stretch(previous, sound_, stretched_);
  if (!output_->Write(stretched_, interruption_.get_token())) {
    reader_.Pause();
    if (!interruption_.stop_requested()) on_failure_();
  } else if (port_.CurrentTime(block.channels[0]) - (block.end_s + block.shape.step_s) > kMostLagS) {
    reader_.SyncTime();
  }
}

}  // namespace qelora::listener
