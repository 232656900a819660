#pragma once

#include <QString>
#include <optional>
#include <vector>

#include "gateways/mbbridge/channel_exchange.h"
#include "gateways/mbbridge/sample_timeline.h"
#include "server/dataport/dataport.h"

namespace qelora::mbbridge {

/// Keeps the data server's channels as the sensors are, and feeds them. It holds a client slot only while it has
/// channels, so that a computer without smart sensors does not notice it. All of it runs on the data thread.
class Publisher {
 public:
  /// The port must keep identities. Without one it only drains the sensors' samples.
  Publisher(dataport::CDataportCtrl* port, ChannelExchange& exchange, std::vector<ChannelRecord> saved);

  /// One cycle.
  void PushSensorData();
  void Withdraw();

  /// The channels as they should be now, also while they are withdrawn.
  std::vector<ListedChannel> List() const;

 private:
  /// What the server says of a channel. It is compared with what it said at first rather than with what it was told,
  /// since telling it again would not make it take what it did not take before.
  struct ServerView {
    QString name;
    QString unit;
    std::array<std::uint32_t, 3> rate_and_levels = {};  ///< Their bits, for the sake of NaN.

    bool operator==(const ServerView&) const = default;
  };

  struct Channel {
    ChannelRecord record;
    int id = 0;
    std::optional<LiveChannel> source = {};
    std::optional<SampleTimeline> timeline = {};
    bool is_pulse = false;
    std::optional<ServerView> view = {};  ///< Empty until it is described, and while the server has no room for it.
  };

  ServerTime TimeNow() const;
  void FollowSensors();
  /// The place that the channel had until now.
  std::optional<int> FindFormerPlace(const ListedChannel& listed) const;
  /// Makes the server's channels the new ones, of which each has its former place or none. Those that stay keep their
  /// past. False when all must be published anew.
  bool Rearrange(std::span<const std::optional<int>> former_places);
  bool PublishSensorChannels();
  void Describe(Channel& channel) const;
  void ShowPublished() const;
  void DropSamples();
  std::optional<ServerView> View(const Channel& channel) const;
  /// False when the channels must be published again.
  bool PushChannel(Channel& channel, ServerTime server);

  dataport::CDataportCtrl* const port_;
  ChannelExchange& exchange_;
  const std::vector<ChannelRecord> saved_;
  ChannelExchange::LiveChannels live_;
  std::vector<Channel> channels_;
  bool is_published_ = false;
  std::uint32_t server_window_ = 0;
  double time_zero_s_ = 0;
  double steady_zero_s_ = 0;  ///< The server's time at the steady clock's zero.
  SampleBatch batch_;
};

}  // namespace qelora::mbbridge
