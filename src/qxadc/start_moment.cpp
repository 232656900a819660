#include "qxadc/start_moment.h"

#include <algorithm>

#include "qxadc/client.h"

namespace qelora::qxadc {

int AdcStartAt(int type, int dsp, StartMoment* moment) {
  const Reply reply = client::Call({.operation = Operation::kStart, .address = {type, dsp}, .side = Side::kAdc});
  if (reply.status == kOk && reply.start != StartMoment()) *moment = reply.start;
  return reply.status;
}

double SecondsSampled(const DeviceInfoBlock& block) {
  const int frame_words = std::max(1, block.adc_channel_count * block.adc_sample_words);
  return block.adc_running != 0 ? block.adc_position / frame_words / block.adc_rate_hz : 0;
}

}  // namespace qelora::qxadc
