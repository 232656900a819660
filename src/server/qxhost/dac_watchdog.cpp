#include "server/qxhost/dac_watchdog.h"

#include <algorithm>

#include "qxadc/device_type.h"

namespace qelora::qxhost {
namespace {

constexpr double kLongestWaitForSignS = 2;

double HalfLapS(const qxadc::DeviceInfoBlock& block) {
  return block.dac_ring_words / 2 / std::max(block.dac_rate_hz * block.dac_channel_count * block.dac_sample_words, 1.0);
}

}  // namespace

bool DacWatchdog::Trips(const qxadc::DeviceInfoBlock& block, std::chrono::steady_clock::time_point now) {
  auto last = sign_.load();
  if (block.dac_running == 0 || last == kNever) return false;
  const std::chrono::duration<double> patience(std::min(kLongestWaitForSignS, HalfLapS(block)));
  return now - last >= patience && sign_.compare_exchange_strong(last, kNever);
}

void SilenceDacRing(int type, const qxadc::DeviceInfoBlock& block, const qxadc::SharedMemory& ring) {
  std::fill_n(ring.As<std::int16_t>(), block.dac_ring_words, qxadc::DacSilence(type, block.dac_sample_words));
}

}  // namespace qelora::qxhost
