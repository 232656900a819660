#include "server/acqserver/devices/held_modules.h"

#include <algorithm>
#include <cmath>

#include "server/shared/uptime.h"

namespace qelora::acqserver {

void HeldModules::NotePlaces() {
  NoteTaken();
  NotePlayed();
}

void HeldModules::NoteTaken() {
  for (int index = 0; index < std::ssize(runs_.adc); ++index) {
    const Run& run = runs_.adc[index];
    const ChannelRings* const listed = run.FirstListed();
    if (!run.stream || !listed) continue;
    const Module& module = modules_.adc[index];
    const double loss = clock_drift_.LossOf(*listed);
    const double counted_s = UptimeOf(*listed, state_) + run.late_s;
    const TakenSample next(module.info, run.stream->NextWord(),
                           counted_s + loss / (1 - loss) * (counted_s - runs_.prepared_s), UptimeAt(run.read_at), loss);
    taken_.insert_or_assign(module, next);
  }
}

void HeldModules::NotePlayed() {
  for (int output = 0; output < std::ssize(runs_.dac); ++output) {
    const ChannelRings* const echo = runs_.dac[output].FirstListed();
    const DeviceAddress& address = modules_.dac[output];
    const auto adc = std::ranges::find(modules_.adc, address);
    if (!echo || adc == modules_.adc.end()) continue;
    const double reached_s = runs_.adc[adc - modules_.adc.begin()].ReachedTime();
    played_[address] = {reached_s - TimeOfSample(echo->OutputStart(), echo->RateHz()), adc->info.adc_position};
  }
}

void HeldModules::JoinAdc(int index, double begin_s) {
  Module& module = modules_.adc[index];
  module.Refresh();
  const double now_s = UptimeSeconds();
  Run& run = runs_.adc[index];
  run.joined_at = {.word = module.info.adc_position};
  const ChannelRings* const listed = run.FirstListed();
  const auto known = taken_.find(module);
  if (!listed || known == taken_.end()) return;
  // The channels' time may lie ahead. That of a module that follows the others is now.
  run.late_s = run.follows ? 0 : begin_s - UptimeOf(*listed, state_);
  const auto place = known->second.PlaceAt(UptimeOf(*listed, state_) + run.late_s, module.info, now_s);
  if (!place) return;
  run.joined_at = *place;
  run.late_s = known->second.UptimeOf(*place, module.info) - UptimeOf(*listed, state_);
  module.info.adc_position = place->word;
}

/// Writers find the place of a time by that of the ring's start.
void HeldModules::JoinDac(int index) {
  const Module& module = modules_.dac[index];
  const qxadc::DeviceInfoBlock& info = module.info;
  Run& run = runs_.dac[index];
  const ChannelRings* const echo = run.FirstListed();
  if (!echo) return;
  const int frame_words = std::max(1, info.dac_channel_count * info.dac_sample_words);
  double played_s = info.dac_position / frame_words / info.dac_rate_hz;
  const DeviceAddress& address = module;
  const auto adc = std::ranges::find(modules_.adc, address);
  if (const auto known = played_.find(address);
      known != played_.end() && adc != modules_.adc.end() && adc->ring_words > 0) {
    const int words = (adc->info.adc_position - known->second.adc_position + adc->ring_words) % adc->ring_words;
    const int adc_frame_words = std::max(1, adc->info.adc_channel_count * adc->info.adc_sample_words);
    played_s = known->second.seconds + words / adc_frame_words / adc->info.adc_rate_hz;
  }
  const std::int64_t samples = std::llround(played_s * echo->RateHz());
  const std::int64_t frames = std::llround(static_cast<double>(samples) * info.dac_rate_hz / echo->RateHz());
  run.stream = MakeDacEcho(module, run.channels, static_cast<int>(frames * frame_words % module.ring_words));
  for (ChannelRings* rings : run.Listed()) rings->JoinOutput(samples);
}

}  // namespace qelora::acqserver
