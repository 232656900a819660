#include "net/netfetch/backlog.h"

#include <algorithm>
#include <limits>

namespace qelora::netfetch {
namespace {

constexpr std::int64_t kLongestBacklog = server::kRingSizes[0];

}  // namespace

bool Backlog::Add(std::int64_t end, std::span<const float> samples) {
  const std::int64_t start = end - std::ssize(samples);
  const std::int64_t too_old = std::clamp<std::int64_t>(end - kLongestBacklog - first_, 0, std::ssize(samples_));
  samples_.erase(samples_.begin(), samples_.begin() + too_old);
  first_ += too_old;
  if (samples_.empty() || start < first_) first_ = start;
  samples_.resize(start - first_, std::numeric_limits<float>::quiet_NaN());
  samples_.insert(samples_.end(), samples.begin(), samples.end());
  return too_old == 0;
}

std::int64_t Backlog::Take(std::vector<float>& block, std::int64_t most) {
  const auto end = samples_.begin() + std::min(std::ssize(samples_), most);
  block.assign(samples_.begin(), end);
  samples_.erase(samples_.begin(), end);
  return first_ += std::ssize(block);
}

}  // namespace qelora::netfetch
