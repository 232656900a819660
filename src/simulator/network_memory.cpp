#include "simulator/network_memory.h"

namespace qelora::simulator {

NetworkMemory::NetworkMemory(const ModuleSpec& spec) {
  constexpr std::uint8_t kLocalMacPrefix = 0x02;
  constexpr std::uint8_t kUsualPtpPriority = 128;
  const auto serial_byte = [&](int index) { return static_cast<std::uint8_t>(spec.hardware.serial >> 8 * index); };
  if (spec.hardware.network) {
    ethernet.kept = {.address = 0xC0A80064,  // 192.168.0.100
                     .mask = 0xFFFFFF00,
                     .gateway = 0xC0A80001,
                     .port = 1808,
                     .mac = {kLocalMacPrefix, 0, serial_byte(3), serial_byte(2), serial_byte(1), serial_byte(0)},
                     .timeout_s = 90,
                     .full_duplex = 1,
                     .fast = 1};
  }
  if (const auto& clock = spec.surroundings.ptp) {
    ptp.kept = {.master_enabled = clock->role == qxadc::PtpRole::kMaster,
                .slave_enabled = clock->role == qxadc::PtpRole::kSlave,
                .priority1 = kUsualPtpPriority,
                .priority2 = kUsualPtpPriority};
  }
}

}  // namespace qelora::simulator
