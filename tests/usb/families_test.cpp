// Every family from the rig to a client of the server, and back through its DAC.

#include "qxadc/qxadc.h"
#include "support/client/measuring.h"
#include "support/wire.h"

namespace qelora::test {
namespace {

struct Variant {
  const char* name;
  int type;
  const char* wire_keys;
  int inputs;
  int bits;
  double rate_hz;
  double other_rate_hz;
  double dac_rate_hz;
  double gain;        ///< That of code 1.
  double peak_v = 1;  ///< Less where that would clip at this gain.
};

constexpr Variant kVariants[] = {
    {"Pavla", 16, "", 16, 32, 500, 250, 200'000, 2},
    {"Quenta", 17, "", 4, 32, 50'000, 48'000, 50'000, 2},
    {"Oltra", 10, "", 16, 16, 25'000, 10'000, 100'000, 2},
    {"ToskKalda", 9, "", 2, 20, 25'000, 50'000, 200'000, 10, 0.8},
    {"ToskLirra", 9, R"("kind": 2)", 2, 16, 250'000, 100'000, 500'000, 10},
    {"TezoKalda", 14, "", 4, 16, 25'000, 5'000, 200'000, 10},
    {"TezoLirra", 14, R"("kind": 2)", 8, 16, 250'000, 50'000, 500'000, 10},
    {"TyleKalda", 15, R"("count_word": 2)", 2, 16, 50'000, 25'000, 200'000, 9.98},
    {"TyleLirra", 15, R"("kind": 2)", 2, 16, 250'000, 100'000, 500'000, 9.98},
    {"TyleWithOneInput", 15, R"("speed": "full")", 1, 16, 50'000, 10'000, 0, 9.98},
    {"Nerva", 12, "", 1, 16, 25'000, 10'000, 0, 9.98},
    {"FastNerva", 12, R"("kind": 2, "count_word": 1)", 1, 16, 250'000, 100'000, 0, 10},
    {"Rinna", 18, "", 8, 32, 2'500, 1'000, 10'000, 2},
    {"MossaAtFullSpeed", 19, R"("speed": "full")", 3, 32, 2'500, 500, 10'000, 2},
};

class Family : public testing::TestWithParam<Variant> {
 protected:
  /// The tone is on the last input, and the DAC is looped to the first.
  static RigModule Module() {
    const Variant& variant = GetParam();
    RigModule module{.type = variant.type, .rate_hz = variant.rate_hz, .bits = variant.bits};
    module.inputs = QStringList(variant.inputs - 1, Dc(0.25)) << Sine(kToneHz, variant.peak_v, 20);
    if (variant.dac_rate_hz > 0) {
      module.inputs.first() = Loop();
      module.dac_outputs = 1;
      module.dac_rate_hz = variant.dac_rate_hz;
      module.dac_bits = variant.type == 17 ? 32 : 16;
    }
    return OnUsb(module, variant.wire_keys);
  }

  const Rig rig_{Module()};
  Client client_;
};

TEST_P(Family, MeasuresAndDrives) {
  const Variant& variant = GetParam();
  const int last = variant.inputs - 1;
  ASSERT_EQ(client_.QuanChan(), variant.inputs);
  EXPECT_EQ(client_.TypeAdc(last), variant.type);
  EXPECT_EQ(client_.Frequency(last), variant.rate_hz);
  ExpectTone(client_, last, variant.peak_v);
  if (variant.dac_rate_hz > 0) ExpectSineComesBack(client_, variant.dac_rate_hz);
}

TEST_P(Family, MeasuresAfterAChangeOfGainMaskAndRate) {
  const Variant& variant = GetParam();
  const int last = variant.inputs - 1;
  client_.WaitSeconds(last, 0.05);
  const double full_scale = client_.MaxLevel(last);
  double rate_hz = 0;
  ASSERT_EQ(qxadc::QxSetNextAmplifyADC(variant.type, 0, last, 1), 0);
  ASSERT_EQ(qxadc::QxSetInputADC(variant.type, 0, 0, last == 0), 0);
  ASSERT_EQ(qxadc::QxSetFreqADC(variant.type, 0, variant.other_rate_hz, &rate_hz), 0);
  ASSERT_EQ(rate_hz, variant.other_rate_hz);
  ASSERT_TRUE(WaitFor([&] { return client_.Frequency(last) == rate_hz; }));
  client_.WaitSeconds(last, 0.05);
  EXPECT_NEAR(full_scale / client_.MaxLevel(last), variant.gain, 1e-4);
  ExpectTone(client_, last, variant.peak_v);
}

TEST(RigKeys, ReachTheServerAndQxAdcThroughTheDrivers) {
  const Rig rig(std::vector<RigModule>{});
  rig.RewriteText(R"({"modules": [
      {"type": 9, "serial": 1, "rate": 25000, "digital_input": 5, "dac": {"outputs": 2}, "inputs": [[{"dc": 2}]],
       "wire": {"bus": "usb"}},
      {"type": 12, "serial": 2, "rate": 25000, "range": 2, "inputs": [[{"dc": 3}]], "wire": {"bus": "usb"},
       "sensor": {"name": "Опора", "unit": "g", "sensitivity": 0.1}},
      {"type": 15, "serial": 4, "rate": 25000, "dac": {}, "inputs": [[]], "wire": {"bus": "usb", "count_word": 2}},
      {"type": 16, "serial": 3, "rate": 8000, "digital_input": 6, "dac": {}, "inputs": [[]], "wire": {"bus": "usb"}}]})");
  Client client;
  EXPECT_TRUE(client.WaitForLevel("Sig_1_1", 100, 2000, 0.1));
  EXPECT_TRUE(client.WaitForLevel("Опора", 100, 20, 0.001)) << "it clips at its range";
  for (const auto& [type, lines, attenuator] : {std::tuple{9, 5, 1}, {15, 0, 0}, {16, 6, 0}}) {
    int number = -1;
    double rate_hz = 0;
    EXPECT_TRUE(qxadc::QxGetDigInput(type, 0, &number) == 0 && number == lines) << type;
    EXPECT_TRUE(qxadc::QxFindSoftAtten(type, 0, &number) == 0 && number == attenuator) << type;
    EXPECT_TRUE(qxadc::QxGetFreqDAC(type, 0, &rate_hz) == 0 && rate_hz == 200'000) << type;
    EXPECT_EQ(qxadc::QxStartPWM(type, 0, 1, 0, 0), qxadc::kNotSupported);
  }
}

INSTANTIATE_TEST_SUITE_P(Usb, Family, testing::ValuesIn(kVariants), [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace qelora::test
