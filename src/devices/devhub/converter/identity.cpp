#include "devices/devhub/converter/identity.h"

#include <algorithm>

namespace qelora::devhub::converter {

Identity IdentifyModule(const server::ServerInfoS& info, int module) {
  const server::ModuleS& record = info.Module[module];
  Identity identity{.module = module,
                    .type = record.Type,
                    .dsp = record.Dsp,
                    .serial = record.Serial,
                    .instance = record.Buffer,
                    .look = record.look};
  for (int dac = 0; dac < std::min(info.dac_module_count.Load(), server::kMaxModules); ++dac) {
    if (info.ModuleDac[dac].Type == identity.type && info.ModuleDac[dac].Dsp == identity.dsp) identity.dac_module = dac;
  }
  return identity;
}

bool IsStillThere(const Identity& identity) {
  std::uint32_t instance = 0;
  return identity.instance == 0 ||
         (qxadc::QxGetInstance(identity.type, identity.dsp, &instance) == qxadc::kOk && instance == identity.instance);
}

std::optional<Identity> FindModule(const server::ServerInfoS& info, int type, int serial) {
  for (int module = 0; module < std::min(info.adc_module_count.Load(), server::kMaxModules); ++module) {
    const server::ModuleS& record = info.Module[module];
    if (record.Type != type || record.Serial != serial) continue;
    const Identity identity = IdentifyModule(info, module);
    return IsStillThere(identity) ? std::optional(identity) : std::nullopt;
  }
  return std::nullopt;
}

std::vector<Identity> ModulesInUse(const server::ServerInfoS& info) {
  std::vector<Identity> modules;
  const int count = server::InFileMode(info) ? 0 : std::min(info.adc_module_count.Load(), server::kMaxModules);
  for (int module = 0; module < count; ++module) modules.push_back(IdentifyModule(info, module));
  return modules;
}

}  // namespace qelora::devhub::converter
