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

std::optional<Leader> FindLeader(CDataportCtrl& port, std::span<const Channel> channels) {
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
    if (port.ClockLag(input, leader.index, HUGE_VAL) < 0) leader.index = input;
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

void MeasureLags(CDataportCtrl& port, std::span<Channel> channels) {
  const std::optional<Leader> leader = FindLeader(port, channels);
  const double start_s = StartTimeByClock(port, channels);
  for (Channel& channel : channels) {
    // What strays without a module's clock, such as another computer's input, is only known to the second.
    constexpr double kRoundingS = 1.5;
    const double strayed_s = std::round(port.StartTimeByClock(channel.index) - start_s);
    channel.lag_s = leader ? port.ClockLag(channel.index, leader->index, leader->time_s) : 0;
    if (std::abs(strayed_s - channel.lag_s) > kRoundingS) channel.lag_s = strayed_s;
  }
}

}  // namespace qelora::writer
