#include "server/acqserver/demo_signals.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qelora::acqserver {
namespace {

constexpr int kBlockSamples = 10;
constexpr int kBits = 16;
constexpr double kResolutionV = 0.000316;
constexpr double kLevel = 0.5;
constexpr float kTurn = 2 * std::numbers::pi_v<float>;

constexpr struct {
  float rms;
  float radians_per_sample;
} kTones[] = {{1, 0.1f}, {10, 0.2f}};

}  // namespace

void DemoSignals::DescribeModule(qxadc::DeviceInfoBlock& block) {
  block.adc_channel_count = kChannels;
  block.adc_rate_hz = kDemoRateHz;
  block.adc_bits = kBits;
  block.adc_sample_words = 1;
  block.adc_resolution_v = kResolutionV;
  for (int index = 0; index < kChannels; ++index) block.gain[index] = block.preamplifier_gain[index] = 1;
}

std::vector<Channel> DemoSignals::SetupDemo(ServerInfoS& info) {
  if (info.adc_module_count == 0) info.Module[0] = {};
  DescribeModule(info.Module[0].Info);

  std::vector<Channel> channels;
  for (int index = 0; index < kChannels; ++index) {
    Channel channel{Source::kDemo};
    channel.parameters = DefaultParameters(QString("Demo %1").arg(index + 1));
    ChanEntryS& entry = channel.entry;
    entry.ParamIndex = entry.SubChannel = entry.ChanId = index;
    entry.ModuleIndex = 0;
    entry.Kind = ChannelKind::kAdc;
    entry.Freq = kDemoRateHz;
    entry.Gain = static_cast<float>(kResolutionV / channel.parameters.Sense);
    entry.MaxLevel = 1 << (kBits - 1);
    channels.push_back(channel);
  }
  return channels;
}

void DemoSignals::Generate(const ChannelTable& table) {
  const auto now = std::chrono::steady_clock::now();
  for (; generated_until_ + kBlockPeriod <= now; generated_until_ += kBlockPeriod) {
    for (int index = 0; index < std::min(kChannels, table.OwnCount()); ++index) {
      std::array<float, kBlockSamples> block;
      for (float& sample : block) {
        sample = kTones[index].rms * std::numbers::sqrt2_v<float> * std::sin(phases_[index]);
        phases_[index] = std::fmod(phases_[index] + kTones[index].radians_per_sample, kTurn);
      }
      ChannelRings& rings = *table.Listed()[index];
      rings.Append<float>(block);
      rings.entry().CurLevel = kLevel;
    }
  }
}

}  // namespace qelora::acqserver
