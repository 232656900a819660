#include "qxadc/start_moment.h"

#include <algorithm>

#include "qxadc/client.h"

namespace qelora::qxadc {

int AdcStartAt(int type, int dsp, StartMoment* moment) {
  const Reply reply = client::Call({.operation = Operation::kStart, .address = {type, dsp}, .side = Side::kAdc});
  if (reply.status == kOk && reply.start != StartMoment()) *moment = reply.start;
  return reply.status;
}

std::chrono::duration<double> SampledSinceStart(const DeviceInfoBlock& block) {
  if (block.adc_running == 0) return {};
  const double frame_words = std::max(1, block.adc_channel_count * block.adc_sample_words);
  // A simulated module counts frames.
  const double frames =
      block.adc_words != 0 ? static_cast<double>(block.adc_words) / frame_words : static_cast<double>(block.flag);
  return std::chrono::duration<double>(frames / block.adc_rate_hz);
}

}  // namespace qelora::qxadc
