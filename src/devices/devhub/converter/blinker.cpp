#include "devices/devhub/converter/blinker.h"

#include <algorithm>

#include "platform/waiting.h"
#include "qxadc/device_type.h"

namespace qelora::devhub::converter {
namespace {

/// In which the server gives up the module.
constexpr std::chrono::milliseconds kServerStopTime{100};
constexpr std::chrono::milliseconds kLightStep{50};

}  // namespace

int LitInput(int step, int inputs) {
  const int period = std::max(2 * (inputs - 1), 1);
  return std::min(step % period, period - step % period);
}

blinker::blinker(const Identity& identity)
    : module_(identity), saved_(module_.Get<qxadc::DeviceInfoBlock>(qxadc::QxGetData)) {
  if (saved_) thread_ = std::jthread(std::bind_front(&blinker::Run, this), identity.type);
}

void blinker::PutBack(qxadc::DeviceInfoBlock& block) const {
  if (!saved_) return;
  block.adc_channel_mask = saved_->adc_channel_mask;
  block.icp_mask = saved_->icp_mask;
  block.icp_second_mode_mask = saved_->icp_second_mode_mask;
}

void blinker::Run(const std::stop_token& stop, int type) const {
  using namespace qxadc;
  if (!platform::SleepUnlessStopped(kServerStopTime, stop)) return;
  const int inputs = std::min<int>(saved_->adc_channels, kMaxAdcChannels);
  module_.Call(QxStartADC);
  for (int input = 0; input < inputs; ++input) module_.Call(QxSetHCPADC, input, 0);

  const bool has_lights = type == kTypeKalda || type == kTypeLirra;
  for (int step = 0; platform::SleepUnlessStopped(kLightStep, stop); ++step) {
    if (has_lights) module_.Call(QxSetChannelADC, 1u << LitInput(step, inputs));
  }

  module_.Call(QxSetChannelADC, saved_->adc_channel_mask);
  for (int input = 0; input < inputs; ++input) module_.Call(QxSetHCPADC, input, SupplyMode(*saved_, input));
  module_.Call(QxStopADC);
}

}  // namespace qelora::devhub::converter
