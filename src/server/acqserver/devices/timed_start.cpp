#include "server/acqserver/devices/timed_start.h"

#include <algorithm>

#include "qxadc/start_moment.h"
#include "server/acqserver/devices/source_watcher.h"

namespace qelora::acqserver {
namespace {

using qxadc::DeviceInfoBlock;

/// Among those that share a start signal, the one that gives it.
bool IsMaster(const DeviceInfoBlock& block) {
  return block.adc_external_start != 0 && block.master_sync != 0;
}

}  // namespace

bool BeginsBySource(const DeviceInfoBlock& block) {
  return HasSource(block) && block.adc_channel_count > 0 && block.adc_running == 0;
}

bool KeepsStartTime(const DeviceInfoBlock& block, std::span<const Module> modules) {
  if (HasSource(block)) return true;
  if (block.adc_external_start == 0 || IsMaster(block)) return false;
  const auto is_master = [](const Module& module) { return IsMaster(module.info); };
  const auto is_timed_master = [](const Module& module) { return IsMaster(module.info) && HasSource(module.info); };
  return std::ranges::none_of(modules, is_master) || std::ranges::any_of(modules, is_timed_master);
}

bool TimedStart::Awaits(const DeviceAddress& module) const {
  const auto found = modules_.find(module);
  return found != modules_.end() && found->second.IsDue();
}

void TimedStart::GiveUp(const DeviceAddress& module) {
  if (const auto found = modules_.find(module); found != modules_.end()) found->second.is_given_up = true;
}

double TimedStart::Follow(const DeviceAddress& address, const DeviceInfoBlock& block, double taken_s, double now_s) {
  const auto found = modules_.find(address);
  const double sampled_s = qxadc::SampledSinceStart(block).count();
  if (found == modules_.end() || sampled_s == 0) return 0;
  Awaited& module = found->second;
  // What a module has sampled may arrive late, and never early.
  module.began_s = std::min(module.began_s, taken_s - sampled_s);
  module.seen_s = std::min(module.seen_s, now_s);
  first_began_s_ = std::min(first_began_s_, module.began_s);
  first_seen_s_ = std::min(first_seen_s_, now_s);
  if (module.has_begun) return 0;

  // More than a line is late with all samples of the first moments. Its source then tells another time.
  constexpr double kNoticeableS = 0.1;
  constexpr double kObservationS = 0.25;
  constexpr double kLongestUnreadS = 0.4;  // A fast module's ring holds little more. Later on it follows the others.
  const double late_s = module.began_s - first_began_s_;
  const bool is_late = late_s > kNoticeableS && !TookTurns() && module.stands_alone;
  if (is_late && (now_s < module.seen_s + kObservationS || now_s > module.began_s + kLongestUnreadS)) return 0;
  module.has_begun = true;
  return is_late ? late_s : 0;
}

std::optional<TimedBegin> TimedStart::Result(double now_s) const {
  constexpr double kObservationS = 0.1;
  constexpr double kAtOnceS = 0.02;
  // Longer than it takes to hear of a slow module's first samples. One whose source tells another time begins later
  // yet.
  constexpr double kLongestWaitS = 1;
  if (is_in_vain_) return TimedBegin{.uptime_s = all_answered_s_, .was_late = true, .was_in_vain = true};
  const auto awaited = [](const auto& module) { return module.second.IsDue(); };
  const auto begun = [](const auto& module) { return module.second.has_begun; };
  const double wait_s = std::ranges::none_of(modules_, awaited) ? kObservationS : kLongestWaitS;
  if (now_s < first_seen_s_ + wait_s) return std::nullopt;
  const bool was_late = first_began_s_ < all_answered_s_ + kAtOnceS;
  const bool have_several_begun = std::ranges::count_if(modules_, begun) > 1;
  return TimedBegin{.uptime_s = first_began_s_, .was_late = was_late, .took_turns = have_several_begun && TookTurns()};
}

bool TimedStart::TookTurns() const {
  constexpr double kNoticeableS = 0.002;
  return first_began_s_ < last_told_s_ - kNoticeableS;
}

}  // namespace qelora::acqserver
