#include "automation/chanmath/flow.h"

#include <algorithm>
#include <limits>
#include <span>
#include <utility>

#include "server/shared/ring_layout.h"

namespace qelora::chanmath {
namespace {

constexpr std::size_t kMostAtOnce = server::kRingSizes[0] / 2;

}  // namespace

void Backlog::StartAt(std::int64_t sample) {
  samples_.clear();
  end_ = sample;
}

std::size_t Backlog::Collect(dataport::CDataportCtrl& port, const automation::Source& source) {
  const std::int64_t fresh = std::min<std::int64_t>(port.CurrentSample(source.channel) - end_, kMostAtOnce);
  if (fresh <= 0) return 0;
  const double end_s = dataport::TimeOfSample(end_ + fresh, source.rate_hz);
  const automation::Reading reading = source.Read(port, end_s, static_cast<int>(fresh), piece_);
  if (reading == automation::Reading::kNotYet) return 0;
  if (reading == automation::Reading::kRefused) std::ranges::fill(piece_, std::numeric_limits<float>::quiet_NaN());
  samples_.insert(samples_.end(), piece_.begin(), piece_.end());
  end_ += fresh;
  return piece_.size();
}

void Backlog::Release(std::int64_t end, std::size_t count, std::vector<float>& block) {
  const auto block_end = samples_.end() - (end_ - end);
  block.assign(block_end - static_cast<std::ptrdiff_t>(count), block_end);
  samples_.erase(samples_.begin(), block_end);
}

void PacedOutput::Add(std::int64_t end, std::vector<float> samples) {
  blocks_.push_back({end, std::move(samples)});
}

void PacedOutput::Continue(frame::ResultChannel& channel, float rate_hz, std::size_t fresh) {
  constexpr double kHaste = 1.25;
  const Clock::time_point now = Clock::now();
  const std::chrono::duration<double> passed = now - std::exchange(last_call_, now);
  // A record may be played faster than in real time, and after its end nothing more comes in.
  const double came = std::max<double>(fresh, passed.count() * rate_hz);
  room_ = std::min<double>(room_ + kHaste * came, kMostAtOnce);

  while (!blocks_.empty() && room_ >= 1) {
    Block& block = blocks_.front();
    const std::span<const float> rest = std::span(block.samples).subspan(block.published);
    const std::span<const float> part = rest.first(std::min(rest.size(), static_cast<std::size_t>(room_)));
    channel.Put(dataport::TimeOfSample(block.end - std::ssize(rest) + std::ssize(part), rate_hz), part);
    room_ -= static_cast<double>(part.size());
    block.published += part.size();
    if (part.size() == rest.size()) blocks_.pop_front();
  }
}

}  // namespace qelora::chanmath
