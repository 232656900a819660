#include "qxadc/start_moment.h"

#include <algorithm>

#include "qxadc/client.h"

namespace qelora::qxadc {
namespace {

int FrameWords(const DeviceInfoBlock& block) {
  return std::max(1, block.adc_channel_count * block.adc_sample_words);
}

double FramesSinceStart(const DeviceInfoBlock& block) {
  if (block.adc_running == 0) return 0;
  // A simulated module counts frames.
  return block.adc_words != 0 ? static_cast<double>(block.adc_words) / FrameWords(block)
                              : static_cast<double>(block.flag);
}

}  // namespace

int AdcStartAt(int type, int dsp, StartMoment* moment) {
  const Reply reply = client::Call({.operation = Operation::kStart, .address = {type, dsp}, .side = Side::kAdc});
  if (reply.status == kOk && reply.start != StartMoment()) *moment = reply.start;
  return reply.status;
}

std::chrono::duration<double> SampledSinceStart(const DeviceInfoBlock& block) {
  const double frames = FramesSinceStart(block);
  return std::chrono::duration<double>(frames > 0 ? frames / block.adc_rate_hz : 0);
}

std::int64_t WordsSinceStart(const DeviceInfoBlock& block) {
  return static_cast<std::int64_t>(FramesSinceStart(block)) * FrameWords(block);
}

}  // namespace qelora::qxadc
