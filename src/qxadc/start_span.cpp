#include "qxadc/start_span.h"

#include <algorithm>

#include "qxadc/client.h"

namespace qelora::qxadc {

int AdcStartWithin(int type, int dsp, StartSpan* span) {
  const Reply reply = client::Call({.operation = Operation::kStart, .address = {type, dsp}, .side = Side::kAdc});
  if (reply.status == kOk && reply.start.to != std::chrono::steady_clock::time_point()) *span = reply.start;
  return reply.status;
}

double SecondsSampled(const DeviceInfoBlock& block) {
  const int frame_words = std::max(1, block.adc_channel_count * block.adc_sample_words);
  return block.adc_running != 0 ? block.adc_position / frame_words / block.adc_rate_hz : 0;
}

}  // namespace qelora::qxadc
