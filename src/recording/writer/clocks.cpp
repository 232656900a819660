#include "recording/writer/clocks.h"

#include <cmath>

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
  std::optional<Leader> leader;
  for (const Channel& channel : channels) {
    // Only inputs: a program's channel may be anywhere in time, an echo runs ahead, and what is gone has stopped.
    const ChannelKind kind = port.PointAllInfo().ChanEntry[channel.index].Kind;
    if (port.Ref(channel.index) != channel.ref || kind != ChannelKind::kAdc) continue;
    const double time_s = port.CurrentTime(channel.index);
    if (!leader || time_s > leader->time_s) leader = {channel.index, time_s};
  }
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
    channel.lag_s = leader ? port.ClockLag(channel.index, leader->index) : 0;
    if (std::abs(strayed_s - channel.lag_s) > kRoundingS) channel.lag_s = strayed_s;
  }
}

}  // namespace qelora::writer
