#include <cstring>
#include <stdexcept>
#include <vector>

#include "support/client/client.h"
#include "support/speed_target.h"

namespace qelora::bench {
namespace {

const SpeedTarget kGetData("dataport: GetData of 125,000 samples / memcpy", 2, [] {
  const std::vector<float> samples(125'000, 1.0f);
  test::Publisher publisher("speed", 25'000);
  publisher.Append(samples);
  publisher.Append(std::span(samples).first(62'501));
  const double end_s = publisher.Append(samples);  // This block wraps round the ring's end.
  test::Client client;
  const int channel = client.WaitForChannel("speed");
  std::vector<float> block = client.ReadAt(channel, end_s, 125'000);
  return Ratio(
      [&] {
        if (client.GetData(channel, 0, end_s, block) != 0) throw std::runtime_error("GetData refused the block");
      },
      [&] {
        std::memcpy(block.data(), samples.data(), samples.size() * sizeof(float));
        benchmark::ClobberMemory();
      });
});

}  // namespace
}  // namespace qelora::bench
