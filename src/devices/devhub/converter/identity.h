#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "qxadc/qxadc.h"
#include "server/shared/listed_module.h"
#include "server/shared/server_info.h"

namespace qelora::devhub::converter {

/// Type and serial number say which module it is. The rest says where it is now, which moves when others come and go.
struct Identity {
  int module = -1;  ///< Among the server's ADC modules.
  /// Among its DAC modules, which are fewer when some have no outputs. Empty for such a module.
  std::optional<int> dac_module = {};
  int type = -1;
  int dsp = -1;
  int serial = -1;
  std::uint32_t instance = 0;  ///< Differs after each plugging-in. 0 for one that is not asked for it.
  int look = 0;  ///< Differs after each time that the server has given out stored settings, and is odd meanwhile.

  bool operator==(const Identity&) const = default;
};

/// Whether the server may just have undone what nobody has saved.
constexpr bool IsGettingSettings(const Identity& identity) {
  return identity.look % 2 != 0;
}
/// The module at this place of the server's list.
Identity IdentifyModule(const server::ServerInfoS& info, int module);
/// Whether the module has not been unplugged since the server listed it, however soon it was back. Until the server has
/// taken it up again, it has none of its settings.
bool IsStillThere(const Identity& identity);
/// The module of this type and serial number. Empty when the server does not list it, or it is not still there.
std::optional<Identity> FindModule(const server::ServerInfoS& info, int type, int serial);
/// The modules that the server reads; none while it plays a record.
std::vector<Identity> ModulesInUse(const server::ServerInfoS& info);

/// A module that QxADC keeps open while this lives.
class OpenedModule {
 public:
  explicit OpenedModule(const Identity& identity)
      : module_{identity.type, identity.dsp, identity.serial},
        is_open_(qxadc::QxOpen(module_.type, module_.dsp) == qxadc::kOk) {}
  OpenedModule(const OpenedModule&) = delete;
  ~OpenedModule() {
    if (is_open_) qxadc::QxClose(module_.type, module_.dsp);
  }

  /// False when the module could not be opened or has gone, or the call failed.
  template <typename Function, typename... Arguments>
  bool Call(Function function, Arguments... arguments) const {
    return is_open_ && server::CallModule(module_, function, arguments...) == qxadc::kOk;
  }

  /// What a getter stores through its last argument.
  template <typename Value, typename Function, typename... Arguments>
  std::optional<Value> Get(Function function, Arguments... arguments) const {
    Value value{};
    return Call(function, arguments..., &value) ? std::optional(value) : std::nullopt;
  }

 private:
  const server::ListedModule module_;
  const bool is_open_;
};

constexpr bool HasInput(std::uint32_t mask, int input) {
  return input >= 0 && input < qxadc::kMaxAdcChannels && (mask >> input & 1) != 0;
}

constexpr std::uint32_t WithInput(std::uint32_t mask, int input, bool on) {
  return on ? mask | 1u << input : mask & ~(1u << input);
}

/// The mode of an input's sensor supply: 0 for none, 1 or 2.
inline int SupplyMode(const qxadc::DeviceInfoBlock& block, int input) {
  return HasInput(block.icp_mask, input) + HasInput(block.icp_second_mode_mask, input);
}

}  // namespace qelora::devhub::converter
