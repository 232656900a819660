#include "measurements/freqgauge/settings.h"

#include "measurements/common/read_plan.h"

namespace qelora::freqgauge {
namespace {

constexpr int kLongestBlock = 250'000;
/// This meter stays with its place in the list of channels, whichever channel comes to stand there.
constexpr frame::Follow kFollow = frame::Follow::kKeepIndex;

}  // namespace

void Validate(Settings& settings, const frame::ChannelList& channels) {
  frame::Limit(settings.averaging, Averaging::kFast, Averaging::kVerySlow);
  channels.Resolve(settings.channel, settings.channel_id, kFollow);
}

frame::ReadPlan PlanFor(const Settings& settings, double rate_hz) {
  measurements::BlockRule blocks = measurements::BlocksFor(settings.averaging, kLongestBlock);
  if (settings.averaging == Averaging::kSlow) blocks.steps = 2;
  frame::ReadPlan plan = measurements::PlanReading({settings.channel}, rate_hz, blocks);
  plan.follow = kFollow;
  return plan;
}

}  // namespace qelora::freqgauge
