#include "devices/devhub/converter/identity.h"

#include <algorithm>

namespace qelora::devhub::converter {

Identity IdentifyModule(const server::ServerInfoS& info, int module) {
  const server::ModuleS& record = info.Module[module];
  Identity identity{.module = module, .type = record.Type, .dsp = record.Dsp, .serial = record.Serial};
  for (int dac = 0; dac < std::min(info.dac_module_count.Load(), server::kMaxModules); ++dac) {
    if (info.ModuleDac[dac].Type == identity.type && info.ModuleDac[dac].Dsp == identity.dsp) identity.dac_module = dac;
  }
  return identity;
}

std::optional<Identity> FindModule(const server::ServerInfoS& info, int type, int serial) {
  for (int module = 0; module < std::min(info.adc_module_count.Load(), server::kMaxModules); ++module) {
    const server::ModuleS& record = info.Module[module];
    if (record.Type == type && record.Serial == serial) return IdentifyModule(info, module);
  }
  return std::nullopt;
}

std::vector<std::pair<int, int>> ModulesInUse(const server::ServerInfoS& info) {
  std::vector<std::pair<int, int>> modules;
  const int count = server::InFileMode(info) ? 0 : std::min(info.adc_module_count.Load(), server::kMaxModules);
  for (int module = 0; module < count; ++module) {
    modules.emplace_back(info.Module[module].Type, info.Module[module].Serial);
  }
  return modules;
}

}  // namespace qelora::devhub::converter
