// Every profile from the rig to its user, and back through its DAC.

#include <numbers>

#include "links/helpers.h"
#include "support/client/measuring.h"
#include "support/wire.h"

namespace qelora::test {
namespace {

struct LinkedModule {
  const char* name;
  int type;
  const char* wire_keys;
  int inputs;
  double rate_hz;
  double other_rate_hz;
  double dac_rate_hz;
  double gain;  ///< That of code 1.

  bool IsOnBluetooth() const { return type == 10; }
  int Number() const { return IsOnBluetooth() ? 0 : 67; }
};

constexpr LinkedModule kLinkedModules[] = {
    {"Tika", 19, "", 5, 2'500, 1'000, 10'000, 2},
    {"TezoKalda", 14, "", 4, 25'000, 5'000, 200'000, 10},
    {"TezoLirra", 14, R"("kind": 2)", 8, 250'000, 50'000, 250'000, 10},
    {"TomuPaired", 10, "", 8, 5'000, 2'500, 10'000, 2},
    {"TomuPlain", 10, "", 16, 2'500, 5'000, 10'000, 2},
    {"TomuSlow", 10, "", 16, 2'500, 5'000, 4'000, 2},
};

class Profile : public testing::TestWithParam<LinkedModule> {
 protected:
  /// The tone is on the last input, and the DAC is looped to the first.
  static RigModule Module() {
    const LinkedModule& linked = GetParam();
    const RigModule module{
        .type = linked.type,
        .rate_hz = linked.rate_hz,
        .bits = linked.type == 19 ? 32 : 16,
        .inputs = QStringList{Loop()} << QStringList(linked.inputs - 2, Dc(0.25)) << Sine(kToneHz, 1, 20),
        .dac_outputs = 1,
        .dac_rate_hz = linked.dac_rate_hz};
    return linked.IsOnBluetooth() ? OnBluetooth(module) : OnEthernet(module, OwnAddress(), linked.wire_keys);
  }

  const Rig rig_{Module()};
  Client client_;
};

TEST_P(Profile, MeasuresAndDrives) {
  const LinkedModule& linked = GetParam();
  ASSERT_EQ(client_.QuanChan(), linked.inputs);
  EXPECT_EQ(static_cast<int>(BlockOf(linked.type, linked.Number()).connection_kind), linked.IsOnBluetooth() ? 4 : 3);
  EXPECT_EQ(client_.Frequency(0), linked.rate_hz);
  ExpectTone(client_, linked.inputs - 1);
  ExpectSineComesBack(client_, linked.dac_rate_hz);
}

TEST_P(Profile, MeasuresAfterAChangeOfGainMaskAndRate) {
  const LinkedModule& linked = GetParam();
  const int last = linked.inputs - 1;
  client_.WaitSeconds(last, 0.05);
  const double full_scale = client_.MaxLevel(last);
  double rate_hz = 0;
  ASSERT_EQ(qxadc::QxSetNextAmplifyADC(linked.type, linked.Number(), last, 1), 0);
  ASSERT_EQ(qxadc::QxSetInputADC(linked.type, linked.Number(), 0, 0), 0);
  ASSERT_EQ(qxadc::QxSetFreqADC(linked.type, linked.Number(), linked.other_rate_hz, &rate_hz), 0);
  ASSERT_NEAR(rate_hz, linked.other_rate_hz, 2);
  ASSERT_TRUE(WaitFor([&] { return client_.Frequency(last) == static_cast<float>(rate_hz); }));
  client_.WaitSeconds(last, 0.05);
  EXPECT_NEAR(full_scale / client_.MaxLevel(last), linked.gain, 1e-4);
  EXPECT_NEAR(Rms(client_.ReadNext(last, static_cast<int>(std::lround(50 * rate_hz / kToneHz)))), 707.1, 0.5);
}

INSTANTIATE_TEST_SUITE_P(Links, Profile, testing::ValuesIn(kLinkedModules),
                         [](const auto& info) { return info.param.name; });

/// Of a fifth of a second of one input, from the next fifth on.
double OscMillivolts(int input) {
  const qxadc::DeviceInfoBlock block = BlockOf(13, 0);
  const int channels = block.adc_channel_count;
  const int frames = static_cast<int>(block.adc_rate_hz / 5);
  const int first = block.adc_position / channels + frames;
  const std::span words = FirstWords(13, 0, (first + frames) * channels);
  std::vector<float> samples;
  for (int frame = first; frame < first + frames; ++frame) {
    samples.push_back(words[frame * channels + std::min(input, channels - 1)] * block.adc_resolution_v /
                      block.gain[input]);
  }
  return 1000 * Rms(samples);
}

TEST(OscProfile, MeasuresAndDrivesThroughQxAdc) {
  using namespace qxadc;
  const Rig rig(OnBluetooth(
      {.type = 13, .rate_hz = 40'000, .inputs = {Loop(), Sine(kToneHz, 1)}, .dac_outputs = 1, .dac_rate_hz = 20'000}));
  std::int16_t* ring = nullptr;
  int words = 0;
  ASSERT_EQ(QxGetBufferDAC(13, 0, &ring, &words), kOk);
  const DeviceInfoBlock block = BlockOf(13, 0);
  EXPECT_STREQ(block.name, "Sorva");
  for (int n = 0; n < words / 4; ++n) {
    ring[n] = std::lround(std::sin(2 * std::numbers::pi * kToneHz * n / 20'000) / block.dac_resolution_v);
  }
  ASSERT_EQ(AdcStartDac(13, 0), kOk);
  ASSERT_EQ(AdcStart(13, 0), kOk);
  EXPECT_NEAR(OscMillivolts(0), 707.1, 0.5);
  EXPECT_NEAR(OscMillivolts(1), 707.1, 0.5);

  double rate_hz = 0;
  ASSERT_EQ(QxSetNextAmplifyADC(13, 0, 1, 2), kOk);
  ASSERT_EQ(QxSetChannelADC(13, 0, 2), kOk);
  ASSERT_EQ(QxSetFreqADC(13, 0, 10'000, &rate_hz), kOk);
  EXPECT_EQ(BlockOf(13, 0).adc_rate_code, 800u);
  EXPECT_EQ(BlockOf(13, 0).gain[1], 4);
  EXPECT_NEAR(OscMillivolts(1), 707.1, 0.5);
}

}  // namespace
}  // namespace qelora::test
