#pragma once

#include <mutex>

#include "qxadc/device_info.h"

namespace qelora::drivers::usb {

/// The driver's block, which its operations and its streams share. Nobody waits for the device while holding it.
class LiveBlock {
 public:
  /// Calls `use` with the block, under its lock.
  template <typename Use>
  auto With(Use use) const {
    const std::scoped_lock lock(mutex_);
    return use(block_);
  }

  qxadc::DeviceInfoBlock Copy() const {
    return With([](const qxadc::DeviceInfoBlock& block) { return block; });
  }

 private:
  mutable std::mutex mutex_;
  mutable qxadc::DeviceInfoBlock block_{};
};

}  // namespace qelora::drivers::usb
