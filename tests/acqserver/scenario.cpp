#include "scenario.h"

#include <cmath>

namespace qelora::test {

qint64 ServerProcess() {
  const QList<qint64> servers = ProcessesInHome("acqserver");
  if (servers.size() != 1) throw std::runtime_error(std::to_string(servers.size()) + " servers run");
  return servers.first();
}

testing::AssertionResult IsRamp(std::span<const float> samples, float step) {
  for (std::size_t i = 1; i < samples.size(); ++i) {
    if ((std::lround(samples[i - 1] / step) + 1) % 32768 != std::lround(samples[i] / step)) {
      return testing::AssertionFailure() << "sample " << i << ": " << samples[i] << " after " << samples[i - 1];
    }
  }
  return testing::AssertionSuccess();
}

bool WaitForKind(const Client& client, int channel, ChannelKind kind) {
  return WaitFor([&] { return client.Kind(channel) == kind; });
}

}  // namespace qelora::test
