#include <gmock/gmock.h>
#include <sys/mman.h>

#include <csignal>
#include <ctime>

#include "qxadc/qxadc.h"
#include "support/client/client.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::dataport {
namespace {

using test::WaitFor;
using testing::Each;
using testing::FloatNear;

constexpr double kBlockS = 0.1;

/// Samples whose first reader is held up for a second, as by a page that has to come from the disk.
class SlowBlock {
 public:
  explicit SlowBlock(float millivolts) {
    std::ranges::fill(samples_, millivolts);
    was_read_ = false;
    outer_handler_ = std::signal(SIGSEGV, [](int) {
      const timespec hold_up{.tv_sec = 1, .tv_nsec = 0};
      ::nanosleep(&hold_up, nullptr);
      Protect(PROT_READ | PROT_WRITE);
      was_read_ = true;
    });
    Protect(PROT_NONE);
  }
  ~SlowBlock() {
    Protect(PROT_READ | PROT_WRITE);
    std::signal(SIGSEGV, outer_handler_);
  }

  std::span<const float> Samples() const { return samples_; }
  bool WasRead() const { return was_read_; }

 private:
  static constexpr std::size_t kLargestPageBytes = 1 << 16;

  static void Protect(int access) { ::mprotect(samples_, sizeof samples_, access); }

  alignas(kLargestPageBytes) static inline float samples_[kLargestPageBytes / sizeof(float)];
  static inline std::atomic<bool> was_read_;
  void (*outer_handler_)(int);
};

class Dac : public testing::Test {
 protected:
  void Connect(const test::RigModule& module, int dac_channel = 0) {
    rig_.emplace(module);
    port_.emplace();
    ASSERT_EQ(port_->ConnectDac(dac_channel), 0);
    WaitForOutput(dac_channel);
  }

  void WaitForOutput(int dac_channel) {
    ASSERT_TRUE(WaitFor([&] { return port_->Kind(port_->IdChanDac(dac_channel)) == ChannelKind::kDac; }));
    port_->WaitSeconds(port_->IdChanDac(dac_channel), 0.05);
  }

  /// Writes a constant block that starts `lead_s` ahead, and returns its end. A loaded machine may come too late.
  double Play(int dac_channel, float millivolts, double lead_s = 0.2,
              decltype(&CDataportCtrl::PutData) put = &CDataportCtrl::PutData) {
    const std::vector<float> block(std::lround(kBlockS * port_->FrequencyDac(dac_channel)), millivolts);
    double end_s = 0;
    EXPECT_TRUE(WaitFor([&] {
      end_s = port_->CurrentTime(port_->IdChanDac(dac_channel)) + lead_s + kBlockS;
      return (*port_.*put)(dac_channel, end_s, block) == 0;
    }));
    return end_s;
  }

  /// The block that ends at `end_s`, but for 10 ms at each edge.
  std::vector<float> Heard(int channel, double end_s) {
    return port_->ReadAt(channel, end_s - 0.01, std::lround((kBlockS - 0.02) * port_->Frequency(channel)));
  }

  std::optional<test::Rig> rig_;
  std::optional<test::Client> port_;
};

TEST_F(Dac, BlockIsHeardOnTimeBetweenSilences) {
  Connect({.inputs = {test::Loop()}, .dac_outputs = 1});
  int id = 0;
  const int echo = port_->IdChanDac(0, &id);
  EXPECT_EQ(id, 278'007'652);
  EXPECT_EQ(port_->ChannelId(echo), id);
  EXPECT_EQ(port_->FrequencyDac(0), 100'000);
  EXPECT_EQ(port_->TypeAdc(echo), 115);
  EXPECT_EQ(port_->GroupName(echo), "Генератор");
  EXPECT_EQ(port_->DacGroupName(0), port_->GroupName(0));
  EXPECT_TRUE(port_->DacGroupName(0).endsWith(" № 4242"));

  const double end_s = Play(0, 1000);
  for (const int channel : {0, echo}) {
    EXPECT_THAT(Heard(channel, end_s - kBlockS), Each(0)) << channel;
    EXPECT_THAT(Heard(channel, end_s), Each(FloatNear(1000, 0.5))) << channel;
    EXPECT_THAT(Heard(channel, end_s + kBlockS), Each(0)) << channel;
  }
  EXPECT_EQ(port_->PutData(0, port_->CurrentTime(echo) + 0.03, std::vector(100, 1000.0f)), -15);
  EXPECT_THAT(Heard(0, Play(0, -500, 0.2, &CDataportCtrl::PutDataNet)), Each(FloatNear(-500, 0.5)));
}

TEST_F(Dac, AttenuatorScalesShortSamplesAndTheirEcho) {
  Connect({.inputs = {test::Loop()}, .dac_outputs = 1});
  ASSERT_EQ(port_->SetAttenuation(0, 0.5f), 0);
  EXPECT_EQ(port_->GetAttenuation(0), 0.5f);
  const double end_s = Play(0, 1000);
  for (const int channel : {0, 1}) EXPECT_THAT(Heard(channel, end_s), Each(FloatNear(500, 0.5))) << channel;
}

TEST_F(Dac, LongSamplesReachFullScaleWithoutTurningOverAndObeyTheAttenuator) {
  Connect({.bits = 32, .inputs = {test::Loop(0, 0.5)}, .dac_outputs = 1, .dac_bits = 32});
  EXPECT_THAT(Heard(0, Play(0, 1e9f, 0.3)), Each(FloatNear(port_->MaxLevel(1) / 2, 0.5)));
  ASSERT_EQ(port_->SetAttenuation(0, 0.5f), 0);
  const double end_s = Play(0, 1000, 0.3);
  EXPECT_THAT(Heard(1, end_s), Each(FloatNear(500, 0.01f)));
  EXPECT_THAT(Heard(0, end_s), Each(FloatNear(250, 0.01f)));
}

TEST_F(Dac, OutputsKeepApartAsTheyAreTakenAndGivenBack) {
  Connect({.inputs = {test::Loop(0), test::Loop(1)}, .dac_outputs = 2}, 1);
  EXPECT_EQ(port_->MaxQuanChanDac(), 2);
  EXPECT_THAT(Heard(1, Play(1, 200)), Each(FloatNear(200, 0.5)));
  ASSERT_EQ(port_->SetChanDac(0), 0);
  const double end_s = Play(1, 300);
  EXPECT_THAT(Heard(0, end_s), Each(0));
  EXPECT_THAT(Heard(1, end_s), Each(FloatNear(300, 0.5)));

  test::Client stranger;
  EXPECT_EQ(stranger.FrequencyDac(0), 20300);
  EXPECT_EQ(stranger.SetAttenuation(0, 0), -12);
  EXPECT_EQ(stranger.SetChanDac(2), -5);
  stranger.RemChanDac(0);
  EXPECT_EQ(stranger.IsFreeChanDac(0), 1) << "only a holder gives an output back";
  port_.reset();
  EXPECT_EQ(stranger.IsFreeChanDac(0) + stranger.IsFreeChanDac(1), 0);
  EXPECT_TRUE(WaitFor([&] { return stranger.QuanChan() == 2; }));
}

TEST_F(Dac, WhatWasWrittenAheadIsNotPlayedAfterItsWriterLeft) {
  Connect({.inputs = {test::Loop()}, .dac_outputs = 1});
  test::Client keeper;
  const double end_s = Play(0, 1000, 1);
  EXPECT_EQ(port_->DisconnectDac(0), 0);
  ASSERT_TRUE(WaitFor([&] { return keeper.QuanChan() == 1; }));
  ASSERT_EQ(port_->ConnectDac(0), 0);
  WaitForOutput(0);
  // The buffer starts anew, so the old block's place comes round within this time.
  const int size = std::lround(end_s * port_->Frequency(0));
  EXPECT_THAT(port_->ReadNext(0, std::min(size, 200'000)), Each(0));
}

TEST_F(Dac, BlockOfAWriterThatIsHeldUpIsRefusedAndNotPlayedALapLater) {
  constexpr double kLapS = qxadc::kRingWords / 400'000.0;
  Connect({.inputs = {test::Loop()}, .dac_outputs = 1, .dac_rate_hz = 400'000});
  const SlowBlock block(1000);
  int code = 0;
  ASSERT_TRUE(WaitFor([&] {
    code = port_->PutData(0, port_->CurrentTime(port_->IdChanDac(0)) + 0.2, block.Samples());
    return block.WasRead();
  }));
  EXPECT_EQ(code, WriteCode::kOutOfTime);
  EXPECT_THAT(port_->ReadNext(0, std::lround(kLapS * port_->Frequency(0))), Each(0));
}

TEST_F(Dac, WriterIsHeardAgainAfterItsModuleWasUnplugged) {
  const test::RigModule module{.inputs = {test::Loop()}, .dac_outputs = 1};
  const test::RigModule other{.type = 17, .serial = 1, .inputs = {test::Dc(0)}};
  rig_.emplace(std::vector{module, other});
  port_.emplace();
  ASSERT_EQ(port_->ConnectDac(0), 0);
  rig_->Rewrite(other);
  ASSERT_TRUE(WaitFor([&] { return port_->Kind(0) == ChannelKind::kGone; }));
  EXPECT_EQ(port_->IdChanDac(0), -6);
  EXPECT_EQ(port_->PutDataNet(0, 1, std::vector(100, 1000.0f)), 0);
  EXPECT_EQ(port_->SetAttenuation(0, 0.5f), 1);
  EXPECT_EQ(port_->DacGroupName(0), "Отключенный");
  EXPECT_EQ(port_->GroupName(0), "Отключенное устройство");

  rig_->Rewrite({module, other});
  WaitForOutput(0);
  EXPECT_THAT(Heard(0, Play(0, 1000)), Each(FloatNear(1000, 0.5)));
}

TEST_F(Dac, WriterIsHeardByAModuleThatHasTakenThePlaceOfAnEqualOne) {
  const test::RigModule module{.inputs = {test::Loop()}, .dac_outputs = 1};
  const test::RigModule other{.type = 17, .serial = 1, .inputs = {test::Dc(0)}};
  rig_.emplace(std::vector{module, other});
  port_.emplace();
  ASSERT_EQ(port_->ConnectDac(0), 0);
  for (const bool is_told : {true, false}) {
    rig_->Rewrite(other);
    ASSERT_TRUE(WaitFor([&] { return port_->IdChanDac(0) < 0; }));
    rig_->Rewrite({module, other});
    WaitForOutput(0);
    // As when the module has moved in the list meanwhile: a block for its place of before has got the word that the
    // buffer is new.
    ASSERT_EQ(qxadc::QxOpen(15, 0), 0);
    if (!is_told) port_->PointAllInfo().DacReq[0].reopen = 0;
    EXPECT_THAT(Heard(0, Play(0, 1000)), Each(FloatNear(1000, 0.5))) << is_told;
  }
}

}  // namespace
}  // namespace qelora::dataport
