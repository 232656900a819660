#include "recording/writer/clocks.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "server/shared/server_info.h"

namespace qelora::writer {
namespace {

using dataport::CDataportCtrl;
using server::ChannelKind;

struct Leader {
  int index;
  double time_s;
};

std::optional<Leader> FindLeader(CDataportCtrl& port, std::span<const Channel> channels, double at_s = kNow) {
  std::vector<int> inputs;
  for (const Channel& channel : channels) {
    // Only inputs: a program's channel may be anywhere in time, an echo runs ahead, and what is gone has stopped.
    const ChannelKind kind = port.PointAllInfo().ChanEntry[channel.index].Kind;
    if (port.Ref(channel.index) == channel.ref && kind == ChannelKind::kAdc) inputs.push_back(channel.index);
  }
  if (inputs.empty()) return std::nullopt;

  // Whose clock is ahead the server says. By their newest samples two could change places at each look.
  Leader leader{.index = inputs.front(), .time_s = 0};
  for (const int input : inputs) {
    if (port.ClockLag(input, leader.index, at_s) < 0) leader.index = input;
  }
  for (const int input : inputs) leader.time_s = std::max(leader.time_s, port.CurrentTime(input, leader.index));
  return leader;
}

}  // namespace

double PresentTime(CDataportCtrl& port, std::span<const Channel> channels) {
  const std::optional<Leader> leader = FindLeader(port, channels);
  return leader ? leader->time_s : port.WorkingTime();
}

double StartTimeByClock(CDataportCtrl& port, std::span<const Channel> channels) {
  const std::optional<Leader> leader = FindLeader(port, channels);
  return leader ? port.StartTimeByClock(leader->index) : port.StartTimeByClock();
}

void MeasureLags(CDataportCtrl& port, std::span<Channel> channels, double at_s) {
  const std::optional<Leader> leader = FindLeader(port, channels);
  const std::optional<Leader> leader_then = FindLeader(port, channels, at_s);
  const double start_s = StartTimeByClock(port, channels);
  for (Channel& channel : channels) {
    if (port.Ref(channel.index) != channel.ref) continue;  // It has left the list.
    // What strays without a module's clock, such as another computer's input, is only known to the second.
    constexpr double kRoundingS = 1.5;
    const double strayed_s = std::round(port.StartTimeByClock(channel.index) - start_s);
    const double lag_s = leader ? port.ClockLag(channel.index, leader->index, kNow) : 0;
    const bool has_known_clock = !channel.from_program || std::abs(strayed_s - lag_s) <= kRoundingS;
    channel.drift_s = leader_then && has_known_clock ? port.ClockLag(channel.index, leader_then->index, at_s) : 0;
    channel.lag_s = has_known_clock ? channel.drift_s : strayed_s;
  }
}

}  // namespace qelora::writer
