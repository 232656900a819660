#include "measurements/freqgauge/settings.h"

#include "measurements/common/read_plan.h"

namespace qelora::freqgauge {
namespace {

constexpr int kLongestBlock = 250'000;

}  // namespace

void Validate(Settings& settings) {
  frame::Limit(settings.averaging, Averaging::kFast, Averaging::kVerySlow);
}

frame::ReadPlan PlanFor(const Settings& settings, double rate_hz) {
  measurements::BlockRule blocks = measurements::BlocksFor(settings.averaging, kLongestBlock);
  if (settings.averaging == Averaging::kSlow) blocks.steps = 2;
  return measurements::PlanReading({settings.channel}, rate_hz, blocks);
}

}  // namespace qelora::freqgauge
