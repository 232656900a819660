#include "support/client/live_publisher.h"

#include <algorithm>

namespace qelora::test {

LivePublisher::LivePublisher(const QString& name, float rate_hz, std::function<float(std::int64_t)> signal,
                             const QString& unit, double ahead_s)
    : Publisher(name, rate_hz, unit),
      rate_hz_(rate_hz),
      signal_(std::move(signal)),
      ahead_s_(ahead_s),
      thread_([this](const std::stop_token& stop) { Run(stop); }) {}

void LivePublisher::Run(const std::stop_token& stop) {
  constexpr std::int64_t kLongestBlock = 100'000;
  const auto now = [this] { return dataport::SampleAtTime(WorkingTime(), rate_hz_); };
  std::vector<float> block;
  for (std::int64_t next = now(); !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(20))) {
    const std::int64_t end = std::min(now(), next + kLongestBlock);
    block.clear();
    for (std::int64_t n = next; n < end; ++n) block.push_back(signal_(n));
    // What the server does not take now is offered again.
    if (!block.empty() && PutData(0, dataport::TimeOfSample(end, rate_hz_) + ahead_s_, block) == 0) next = end;
  }
}

}  // namespace qelora::test
