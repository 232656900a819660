#include "recording/writer/clocks.h"

#include <algorithm>
#include <cmath>

#include "server/shared/server_info.h"

namespace qelora::writer {
namespace {

using dataport::CDataportCtrl;
using server::ChannelKind;

ChannelKind KindOf(const CDataportCtrl& port, int index) {
  return port.PointAllInfo().ChanEntry[index].Kind;
}

/// What a channel may lack only because its next samples are not due yet, or not read.
double SamplingSeconds(float rate_hz) {
  return 3 / rate_hz;
}

/// The modules' clocks as they stand at one moment.
class Clocks {
 public:
  explicit Clocks(CDataportCtrl& port) : port_(port) {
    for (int index = 0; index < port.QuanChan(); ++index) {
      const std::optional<dataport::ChannelRef> ref = port.Ref(index);
      if (!ref || KindOf(port, index) != ChannelKind::kAdc || !(port.Frequency(index) > 0)) continue;
      const Clock clock{ModuleOf(*ref), port.Frequency(index), port.CurrentTime(index), StrayByServer(index)};
      const auto known = std::ranges::find(clocks_, clock.module, &Clock::module);
      if (known == clocks_.end()) {
        clocks_.push_back(clock);
      } else if (clock.rate_hz > known->rate_hz) {
        *known = clock;
      }
    }
    std::ranges::stable_sort(clocks_, std::greater(), &Clock::rate_hz);
    for (auto clock = clocks_.begin(); clock != clocks_.end(); ++clock) JoinNearest(clock);
    std::ranges::sort(clocks_, std::greater(), &Clock::time_s);
  }

  /// How far the channel is behind the server's time by its clock alone, in whole seconds.
  int StrayOf(const Channel& channel) const {
    const ChannelKind kind = KindOf(port_, channel.index);
    if (server::IsFetchedInput(kind)) return StrayByServer(channel.index);
    if (!server::IsPublished(kind)) {
      const auto own = std::ranges::find(clocks_, ModuleOf(channel.ref), &Clock::module);
      return own != clocks_.end() ? own->stray_s : StrayByServer(channel.index);
    }
    // A program is behind its source by as long as it reckons, and never ahead of it.
    constexpr double kLongestReckoningS = 90;
    const double time_s = port_.CurrentTime(channel.index);
    const auto is_ahead = [&](const Clock& clock) { return clock.time_s > time_s - kSameClockS; };
    const auto after_source = std::ranges::find_if_not(clocks_, is_ahead);
    const bool has_source =
        after_source != clocks_.begin() &&
        std::prev(after_source)->time_s - time_s < kLongestReckoningS + SamplingSeconds(channel.rate_hz);
    return has_source ? std::prev(after_source)->stray_s : StrayByServer(channel.index);
  }

 private:
  static constexpr double kSameClockS = 0.25;

  struct Clock {
    std::int32_t module;
    float rate_hz;
    double time_s;
    int stray_s;
  };

  static std::int32_t ModuleOf(const dataport::ChannelRef& ref) { return ref.id >> 8; }
  int StrayByServer(int index) const {
    return static_cast<int>(std::lround(port_.StartTimeByClock(index) - port_.StartTimeByClock()));
  }
  /// The server rounds to whole seconds, where modules that share a clock may come out differently.
  void JoinNearest(std::vector<Clock>::iterator clock) {
    const auto distance_s = [&](const Clock& other) { return std::abs(other.time_s - clock->time_s); };
    const auto nearest = std::ranges::min_element(clocks_.begin(), clock, {}, distance_s);
    if (nearest == clock || distance_s(*nearest) > kSameClockS + SamplingSeconds(clock->rate_hz)) return;
    clock->stray_s = nearest->stray_s;
  }

  CDataportCtrl& port_;
  std::vector<Clock> clocks_;  ///< The one that is ahead stands first.
};

struct Leader {
  Channel input;
  double time_s;
};

std::optional<Leader> FindLeader(CDataportCtrl& port, std::span<const Channel> channels) {
  std::optional<Leader> leader;
  for (const Channel& channel : channels) {
    // Only inputs: a program's channel may be anywhere in time, an echo runs ahead, and what is gone has stopped.
    if (port.Ref(channel.index) != channel.ref || KindOf(port, channel.index) != ChannelKind::kAdc) continue;
    const double time_s = port.CurrentTime(channel.index);
    if (!leader || time_s > leader->time_s) leader = {channel, time_s};
  }
  return leader;
}

int StrayOfLeader(CDataportCtrl& port, std::span<const Channel> channels, const Clocks& clocks) {
  const std::optional<Leader> leader = FindLeader(port, channels);
  return leader ? clocks.StrayOf(leader->input) : 0;
}

}  // namespace

double PresentTime(CDataportCtrl& port, std::span<const Channel> channels) {
  const std::optional<Leader> leader = FindLeader(port, channels);
  return leader ? leader->time_s : port.WorkingTime();
}

double StartTimeByClock(CDataportCtrl& port, std::span<const Channel> channels) {
  return port.StartTimeByClock() + StrayOfLeader(port, channels, Clocks(port));
}

void MeasureLags(CDataportCtrl& port, std::span<Channel> channels) {
  const Clocks clocks(port);
  const int leader_stray_s = StrayOfLeader(port, channels, clocks);
  for (Channel& channel : channels) channel.lag_s = clocks.StrayOf(channel) - leader_stray_s;
}

}  // namespace qelora::writer
