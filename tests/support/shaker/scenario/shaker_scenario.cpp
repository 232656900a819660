#include "support/shaker/scenario/shaker_scenario.h"

namespace qelora::test {
namespace {

constexpr char kExampleSwitch[] = "QELORA_EXAMPLE";

std::vector<RigModule> ScenarioModules(const RigModule& shaker) {
  // No shaker program drives a module of this type.
  return {shaker, {.type = 17, .inputs = {Dc(0)}, .dac_outputs = 1}};
}

}  // namespace

ShakerScenario::ShakerScenario(const RigModule& shaker)
    : shaker_(shaker), rig_(ScenarioModules(shaker)), trace_(shaker) {
  qputenv(kExampleSwitch, "1");
}

ShakerScenario::~ShakerScenario() {
  qunsetenv(kExampleSwitch);
}

void ShakerScenario::SetGain(double g_per_volt) const {
  rig_.Rewrite(ScenarioModules(StandardShaker(g_per_volt)));
}

void ShakerScenario::PlugIn(const std::vector<RigModule>& others) const {
  std::vector<RigModule> modules = ScenarioModules(shaker_);
  modules.insert(modules.end(), others.begin(), others.end());
  rig_.Rewrite(modules);
}

double ShakerScenario::TablePeak(double from_s, double to_s) const {
  return trace_.InputBetween(0, from_s, to_s).Peak() / kShakerVoltsPerG;
}

double ShakerScenario::DrivePeak(double from_s, double to_s) const {
  return 1000 * trace_.OutputBetween(0, from_s, to_s).Peak();
}

}  // namespace qelora::test
