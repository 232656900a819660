#include "simulator/rig_file.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <QFile>
#include <algorithm>
#include <array>
#include <cmath>

#include "support/home.h"
#include "support/rig.h"
#include "support/wire.h"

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
  EXPECT_EQ(std::get<Sine>(rig[0].surroundings.inputs[0][0].shape).degrees, 0);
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
      {{.channels = {{"no such input"}}}, "modules[1].channels: "},
      {{.inputs = {""}, .channels = {{"a", "g", 0}}}, "modules[1].channels[0].sensitivity: "},
      {{.trace = "first"}, "modules[1].trace: "},
      {test::OnUsb({.type = 11, .inputs = {""}}), "modules[1].type: "},
      {test::OnUsb({.inputs = {"", "", ""}}), "modules[1].inputs: "},
      {test::OnUsb({}), "modules[1].inputs: "},
      {test::OnUsb({.type = 9, .inputs = {""}}), "modules[1].bits: "},
      {test::OnUsb({.rate_hz = 1e6, .inputs = {""}}), "modules[1].rate: "},
      {test::OnUsb({.type = 12, .inputs = {""}, .dac_outputs = 1}), "modules[1].dac: "},
      {test::OnUsb({.inputs = {""}, .more_keys = R"("gps": {})"}), "modules[1].gps: "},
      {test::OnUsb({.type = 18, .inputs = {""}}, R"("kind": 19)"), "modules[1].wire.kind: "},
      {test::OnUsb({.inputs = {""}}, R"("trace": "commands")"), "modules[1].wire.trace: "},
      {test::OnUsb({.inputs = {""}}, R"("lose": {"after": 1})"), "modules[1].wire.lose.count: "},
      {test::OnEthernet({.type = 15, .inputs = {""}}, "127.0.0.1"), "modules[1].type: "},
      {test::OnEthernet({.type = 14, .inputs = {""}}, "localhost"), "modules[1].wire.address: "},
      {test::OnBus({.type = 14, .inputs = {""}}, R"("bus": "ethernet")", R"("port": 64000)"), "modules[1].wire.port: "},
      {test::OnBluetooth({.type = 10, .inputs = {""}}, R"("speed": "full")"), "modules[1].wire.speed: "},
      {{.more_keys = R"("card": {"folder": "/"})"}, "modules[1].card: "},
      {test::OnUsb({.inputs = {""}, .more_keys = R"("card": {"folder": "/"})"}), "modules[1].card.folder: "},
      {{.more_keys = R"("rnage": 5)"}, "modules[1].rnage: "},
  };
  for (const auto& [module, key] : cases)
    EXPECT_THAT(FaultOf(test::RigText({{.trace = "./first"}, module})), testing::StartsWith(key));
  EXPECT_THAT(FaultOf("{}"), testing::StartsWith("modules: "));
  EXPECT_THAT(FaultOf("{\n\"modules\": [,]}"), testing::StartsWith("строка 2: "));
}

TEST(RigFile, AFaultOfATermNamesItsKey) {
  const QString pipe = test::ScratchPath("pipe");
  ASSERT_EQ(::mkfifo(qPrintable(pipe), 0600), 0);
  const QString huge = test::WriteFile(test::ScratchPath("huge"), {});
  ASSERT_TRUE(QFile::resize(huge, (256 << 20) + 4));
  const auto filtered = [](const test::RigSection& section) { return test::Loop(0, 1, 0, {test::Lag(1), section}); };
  const struct {
    QString term;
    const char* key;
  } cases[] = {
      {R"({"loop": {"output": 0, "line": 0}})", ".loop.line: "},
      {test::LineLoop(8), ".loop.line: "},
      {test::PwmLoop(0), ".loop.pwm: "},
      {filtered({{1}, {1, -1}}), ".loop.filter[1].a: "},
      {filtered({{1}, {-1, 1, -1}}), ".loop.filter[1].a: "},
      {filtered({{0}, {0, 1}}), ".loop.filter[1].a: "},
      {filtered({{1}, {1, 1, 1, 1}}), ".loop.filter[1].a: "},
      {filtered({{1, 0, 0}, {1, 1}}), ".loop.filter[1].b: "},
      {filtered({{}, {1}}), ".loop.filter[1].b: "},
      {test::Loop(0, 1, 0, test::RigFilter(9, test::Lag(1))), ".loop.filter: "},
      {test::Gated(test::Dc(1), 0, {}, 0), ".gate.period: "},
      {test::Gated(test::Dc(1), 0, 2, 1), ".gate.length: "},
      {test::Gated(test::Dc(1), -1), ".gate.start: "},
      {test::Decaying(test::Dc(1), 0), ".decay: "},
      {R"({"decay": 1})", ": "},
      {test::File(pipe), ".file.path: "},
      {test::File(huge), ".file.path: "},
      {test::File(test::ScratchPath("missing")), ".file.path: "},
      {test::File(test::WriteSamples("empty", {})), ".file.path: "},
      {test::File(test::WriteFile(test::ScratchPath("odd"), "12345")), ".file.path: "},
      {test::File(test::WriteSamples("nan", std::array{1.0f, NAN})), ".file.path: "},
  };
  for (const auto& [term, key] : cases) {
    EXPECT_THAT(FaultOf(test::RigText({{.inputs = {term}, .dac_outputs = 1}})),
                testing::StartsWith(std::string("modules[0].inputs[0][0]") + key))
        << term.toStdString();
  }
}

TEST(RigFile, TheExampleHasTheStandardShakerOnASuspension) {
  ModuleSpec example = ParseRig(test::ReadFile(QELORA_EXAMPLE_RIG)).at(2);
  for (Input& input : example.surroundings.inputs) {
    Loop& loop = std::get<Loop>(input.at(0).shape);
    loop.filter.erase(loop.filter.begin());
  }
  test::RigModule description = test::StandardShaker();
  description.trace.clear();
  const ModuleSpec standard = ParseRig(test::RigText({description}))[0];
  ASSERT_TRUE(example.hardware == standard.hardware);
  const auto numbers_of = [](const ModuleSpec& module) {
    std::vector<double> numbers;
    for (const Input& input : module.surroundings.inputs) {
      const Loop& loop = std::get<Loop>(input.at(0).shape);
      numbers.insert(numbers.end(), {loop.gain, loop.delay_s, std::get<Noise>(input.at(1).shape).rms_v});
      for (const auto& [_, b, a] : loop.filter) numbers.insert(numbers.end(), {b[0], b[1], b[2], a[0], a[1]});
    }
    return numbers;
  };
  const auto agree = [](double a, double b) { return std::abs(a - b) <= 1e-5 * a; };
  EXPECT_TRUE(std::ranges::equal(numbers_of(example), numbers_of(standard), agree));
}

}  // namespace
}  // namespace qelora::simulator
