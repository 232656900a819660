#pragma once

#include <array>
#include <chrono>
#include <vector>

#include "server/acqserver/rings/channel_table.h"

namespace qelora::acqserver {

/// What the server shows when it has no other channel: two sines of RMS 1 and 10, sampled at 100 Hz.
class DemoSignals {
 public:
  static constexpr std::chrono::milliseconds kBlockPeriod{100};

  /// Makes a module's block tell of the demo's channels. What else it says of a real module stays.
  static void DescribeModule(qxadc::DeviceInfoBlock& block);

  /// Makes module record 0 the demo module, and returns its channels.
  static std::vector<Channel> SetupDemo(ServerInfoS& info);

  /// Appends the blocks that have fallen due since the object was made. The channels are the table's first two.
  void Generate(const ChannelTable& table);

 private:
  static constexpr int kChannels = 2;

  std::chrono::steady_clock::time_point generated_until_ = std::chrono::steady_clock::now();
  std::array<float, kChannels> phases_{};
};

}  // namespace qelora::acqserver
