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

std::vector<Channel> DemoSignals::SetupDemo(ServerInfoS& info) {
  const int record = std::min(info.adc_module_count.Load(), kMaxModules - 1);
  ModuleS module{};
  module.Info.adc_channel_count = kChannels;
  module.Info.adc_rate_hz = kDemoRateHz;
  module.Info.adc_bits = kBits;
  module.Info.adc_sample_words = 1;
  module.Info.adc_resolution_v = kResolutionV;

  std::vector<Channel> channels;
  for (int index = 0; index < kChannels; ++index) {
    module.Info.gain[index] = module.Info.preamplifier_gain[index] = 1;
    Channel channel{Source::kDemo};
    channel.parameters = DefaultParameters(QString("Demo %1").arg(index + 1));
    ChanEntryS& entry = channel.entry;
    entry.ParamIndex = entry.SubChannel = entry.ChanId = index;
    entry.ModuleIndex = record;
    entry.Kind = ChannelKind::kAdc;
    entry.Freq = kDemoRateHz;
    entry.Gain = static_cast<float>(kResolutionV / channel.parameters.Sense);
    entry.MaxLevel = 1 << (kBits - 1);
    channels.push_back(channel);
  }
  info.Module[record] = module;
  return channels;
}

void DemoSignals::Generate(const ChannelTable& table) {
  const auto now = std::chrono::steady_clock::now();
  for (; generated_until_ + kBlockPeriod <= now; generated_until_ += kBlockPeriod) {
    for (int index = 0; index < kChannels; ++index) {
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
