#include "recording/writer/order.h"

#include "server/dataport/channel_cursor.h"
#include "server/shared/ring_layout.h"
#include "server/shared/server_info.h"

namespace qelora::writer {

std::vector<Channel> ReadChannels(const dataport::CDataportCtrl& port) {
  return port.ReadList([&] {
    const bool is_demonstration = port.PointAllInfo().DemoMode != 0;
    std::vector<Channel> channels;
    for (int index = 0; index < port.QuanChan(); ++index) {
      channels.push_back({.index = index,
                          .ref = port.Ref(index).value_or(dataport::ChannelRef()),
                          .rate_hz = port.Frequency(index),
                          .name = port.Commentary(index),
                          .from_program = port.Kind(index) == dataport::ChannelKind::kVirtual,
                          .is_stand_in = is_demonstration || port.IsPlayed(index),
                          .is_away = port.IsAway(index),
                          .is_cut_off = port.PointAllInfo().ChanEntry[index].Kind == dataport::ChannelKind::kCutOff,
                          .scale = frame::ChannelScale::Of(port, index)});
    }
    return channels;
  });
}

void FollowPlaces(dataport::CDataportCtrl& port, std::span<Channel> channels) {
  for (Channel& channel : channels) {
    dataport::ChannelCursor cursor(port, channel.index, channel.ref);
    if (cursor.FollowItself()) channel.index = cursor.index();
  }
}

void TouchRings(const dataport::CDataportCtrl& port, std::span<const Channel> channels) {
  double samples_per_s = 0;
  for (const Channel& channel : channels) samples_per_s += channel.rate_hz;
  if (samples_per_s < server::kFastSamplesPerS) return;
  for (const Channel& channel : channels) port.TouchRing(channel.index);
}

double RecordBytes(std::span<const Channel> channels, double duration_s) {
  constexpr double kLeastBytes = 1000;
  double bytes = 0;
  for (const Channel& channel : channels) bytes += sizeof(float) * channel.rate_hz * duration_s;
  return bytes > 0 ? bytes : kLeastBytes;
}

}  // namespace qelora::writer
