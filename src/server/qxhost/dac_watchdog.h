#pragma once

#include <chrono>

#include "qxadc/module_table.h"
#include "qxadc/shared_memory.h"

namespace qelora::qxhost {

/// Notices that whoever silences the played part of a DAC ring has ceased to, before that part comes round again.
/// It never waits, and any thread may call.
class DacWatchdog {
 public:
  explicit DacWatchdog(qxadc::ModuleTable::SignOfLife& sign) : sign_(sign) { Disarm(); }

  /// The next sign of life arms it again.
  void Disarm() { sign_ = kNever; }
  /// Whether the DAC runs and the last sign is too old. It says so once, and is disarmed then.
  bool Trips(const qxadc::DeviceInfoBlock& block, std::chrono::steady_clock::time_point now);

 private:
  static constexpr std::chrono::steady_clock::time_point kNever{};

  qxadc::ModuleTable::SignOfLife& sign_;
};

/// Fills the ring with what means 0 V to such a module.
void SilenceDacRing(int type, const qxadc::DeviceInfoBlock& block, const qxadc::SharedMemory& ring);

}  // namespace qelora::qxhost
