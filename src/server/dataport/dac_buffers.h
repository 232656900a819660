#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <span>

#include "qxadc/device_info.h"
#include "server/dataport/connection.h"

namespace qelora::dataport {

/// The output buffers of the DAC modules, as one connection has them mapped. Indexed like ServerInfoS::ModuleDac.
class DacBuffers {
 public:
  /// A buffer with the module's state of this moment. It stays mapped while the object lives.
  struct Access {
    std::unique_lock<std::mutex> lock;
    std::span<std::int16_t> words = {};  ///< Empty when the module gives no buffer.
    qxadc::DeviceInfoBlock info = {};
  };

  explicit DacBuffers(const Connection& connection) : connection_(connection) {}

  /// Fetches the buffer anew when `refetch` is set, and whenever the module may have a new one.
  Access Open(int module_index, bool refetch);
  void FetchAll();
  void ReleaseModule(int module_index);
  void ReleaseAll();

 private:
  struct Buffer {
    int type = 0;
    int dsp = 0;
    std::uint32_t instance = 0;  ///< A module that was plugged in anew has another buffer.
    std::span<std::int16_t> words = {};
    std::uint16_t change_counter = 0;
  };

  bool IsCurrent(int module_index, qxadc::DeviceInfoBlock& info) const;
  void Fetch(int module_index, qxadc::DeviceInfoBlock& info);
  void Release(int module_index);

  const Connection& connection_;
  std::mutex mutex_;
  std::array<Buffer, server::kMaxModules> buffers_;
};

}  // namespace qelora::dataport
