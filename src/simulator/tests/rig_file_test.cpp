#include "simulator/rig_file.h"

#include <gmock/gmock.h>

#include "support/home.h"
#include "support/rig.h"

namespace qelora::simulator {
namespace {

std::string FaultOf(const QByteArray& json) {
  try {
    ParseRig(json);
  } catch (const RigError& error) {
    return error.what();
  }
  return "accepted";
}

TEST(RigFile, FourKeysSufficeAndModulesAreNumberedWithinTheirType) {
  const Rig rig = ParseRig(R"({"modules": [
      {"type": 15, "serial": 1, "rate": 25000, "inputs": [[{"sine": {"hz": 50, "peak": 2}}], []]},
      {"type": 14, "serial": 2, "rate": 5000, "inputs": []},
      {"type": 15, "serial": 3, "rate": 25000, "inputs": []},
      {"type": 15, "serial": 4, "rate": 25000, "inputs": [], "number": 67},
      {"type": 15, "serial": 5, "rate": 25000, "inputs": []}]})");
  std::vector<int> numbers;
  for (const ModuleSpec& module : rig) numbers.push_back(module.hardware.number);
  EXPECT_THAT(numbers, testing::ElementsAre(0, 0, 1, 67, 68));
  EXPECT_EQ(rig[0].hardware.adc, (ConverterSpec{.channels = 2, .rate_hz = 25000, .bits = 16, .range_v = 10}));
  EXPECT_EQ(rig[0].hardware.dac.channels, 0);
  EXPECT_EQ(std::get<Sine>(rig[0].surroundings.inputs[0][0]).degrees, 0);
}

TEST(RigFile, AFaultNamesItsKey) {
  const struct {
    test::RigModule module;
    const char* key;
  } cases[] = {
      {{.type = 50}, "modules[1].type: "},
      {{.type = 14, .rate_hz = 20'000}, "modules[1].rate: "},
      {{.bits = 24}, "modules[1].bits: "},
      {{.inputs = {"", R"({"sine": {"hz": 1}})"}}, "modules[1].inputs[1][0].sine.peak: "},
      {{.inputs = {R"({"dc": "1"})"}}, "modules[1].inputs[0][0].dc: "},
      {{.inputs = {R"({"saw": {}})"}}, "modules[1].inputs[0][0].saw: "},
      {{.inputs = {R"({"dc": 1, "ramp": {}})"}}, "modules[1].inputs[0][0]: "},
      {{.inputs = {test::Loop()}}, "modules[1].inputs[0][0].loop: "},
      {{.inputs = {test::Loop(1)}, .dac_outputs = 1}, "modules[1].inputs[0][0].loop.output: "},
      {{.inputs = QStringList(33, test::Ramp())}, "modules[1].inputs: "},
      {{.dac_outputs = 1, .dac_rate_hz = 44'100}, "modules[1].dac.rate: "},
      {{.more_keys = R"("time_codes": {})"}, "modules[1].time_codes: "},
      {{.more_keys = R"("number": 0)"}, "modules[1].number: "},
      {{.more_keys = R"("rnage": 5)"}, "modules[1].rnage: "},
  };
  for (const auto& [module, key] : cases) EXPECT_THAT(FaultOf(test::RigText({{}, module})), testing::StartsWith(key));
  EXPECT_THAT(FaultOf("{}"), testing::StartsWith("modules: "));
  EXPECT_THAT(FaultOf("{\n\"modules\": [,]}"), testing::StartsWith("строка 2: "));
}

TEST(RigFile, TheExampleIsValid) {
  EXPECT_EQ(FaultOf(test::ReadFile(QELORA_EXAMPLE_RIG)), "accepted");
}

}  // namespace
}  // namespace qelora::simulator
