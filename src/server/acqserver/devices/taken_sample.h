#pragma once

#include <cstdint>
#include <optional>

#include "qxadc/device_info.h"
#include "server/acqserver/devices/stream.h"

namespace qelora::acqserver {

/// A sample in the ring of an ADC that goes on when the server stops the others, as somebody holds it exclusively:
/// later ones are found by it. All moments are by `UptimeSeconds`.
class TakenSample {
 public:
  /// The one at `word`, which was taken at `uptime_s`. The block is that by which the ring was read last, at `read_s`.
  /// The ADC's clock loses so much of each second.
  TakenSample(const qxadc::DeviceInfoBlock& block, int word, double uptime_s, double read_s, double loss = 0);

  /// The sample that is taken at `uptime_s`, by the ADC's block of `now_s`. Empty when the ADC has begun anew since, is
  /// about to write over it, or had strayed from the time by its own clock.
  std::optional<RingPlace> PlaceAt(double uptime_s, const qxadc::DeviceInfoBlock& block, double now_s) const;
  /// When the sample there is taken: up to half a sample beside the moment for which it was found.
  double UptimeOf(const RingPlace& place, const qxadc::DeviceInfoBlock& block) const;

 private:
  int word_;
  double uptime_s_;
  double loss_;
  std::int64_t sampled_;  ///< How many words had come since the ADC's start.
  std::int64_t count_;    ///< How many of them lie before it.
  bool has_strayed_;
};

}  // namespace qelora::acqserver
