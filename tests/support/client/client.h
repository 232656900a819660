#pragma once

#include <QString>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "server/dataport/dataport.h"

namespace qelora::test {

/// A dataport connected for reading, with the waits that scenarios need. Make the rig first, and let the test's target
/// say `LINK test_client RUNS acqserver qxhost`. The waits run the event loop and keep playback going; each throws when
/// the test's patience runs out, as does a read that is refused.
///
///   test::Client client;
///   const std::vector<float> block = client.ReadNext(client.WaitForChannel("Sig_1_1"), 2500);
class Client : public dataport::CDataportCtrl {
 public:
  /// Starts the server when none runs.
  Client();

  /// The channel's index, once it is in the list.
  int WaitForChannel(const QString& name);
  void WaitForNoChannel(const QString& name);

  /// Waits until the channel has reached that time.
  void WaitUntil(int channel, double time_s);
  /// Waits until the channel's time has advanced by so much, and returns the time reached.
  double WaitSeconds(int channel, double seconds);

  /// Moves time zero by a timed start, so soon after the last one that the time is set back by little. Returns when the
  /// modules have run for half a second from there.
  void StartAnew();

  /// The block that ends at `time_s`, as soon as it is there. NaN is delivered like any value.
  std::vector<float> ReadAt(int channel, double time_s, int size, int decade = 0);
  /// The same where a test may be held up for longer than a fast channel's ring lasts, and can ask for a later block:
  /// empty when the server refuses it.
  std::optional<std::vector<float>> TryReadAt(int channel, double time_s, int size, int decade = 0);
  /// A block whose samples all come after this call. One that is overwritten, or has a module's pause, is passed over.
  std::vector<float> ReadNext(int channel, int size, int decade = 0);
  /// Waits until the newest `size` samples all have this value; false when they never do. It bears with a publisher
  /// that starts again from an earlier time, or makes its channel anew.
  [[nodiscard]] bool WaitForLevel(const QString& name, int size, double expected, double tolerance);

 private:
  void WaitForSample(int channel, std::int64_t sample);
};

/// A dataport that publishes one channel of made-up samples.
class Publisher : public dataport::CDataportCtrl {
 public:
  Publisher(const QString& name, float rate_hz, const QString& unit = "mV", float max_level = 10'000);

  /// Writes the samples after the last ones, the first from time zero, and returns the time at which they end.
  double Append(std::span<const float> samples);
  /// Leaves a gap.
  void Skip(std::int64_t samples) { written_ += samples; }

 private:
  const float rate_hz_;
  std::int64_t written_ = 0;
};

double Rms(std::span<const float> samples);

}  // namespace qelora::test
