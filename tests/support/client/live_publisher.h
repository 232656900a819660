#pragma once

#include <functional>
#include <thread>

#include "support/client/client.h"

namespace qelora::test {

/// Publishes a signal in real time, on a thread of its own: without a gap also while the modules pause, and when the
/// server or the test is held up.
class LivePublisher : public Publisher {
 public:
  /// `signal` gives sample n since the server's time zero, so that signals of one rate keep their phases. The channel
  /// counts its time so much ahead of the server's.
  LivePublisher(const QString& name, float rate_hz, std::function<float(std::int64_t n)> signal,
                const QString& unit = "mV", double ahead_s = 0);

 private:
  void Run(const std::stop_token& stop);

  const float rate_hz_;
  const std::function<float(std::int64_t)> signal_;
  const double ahead_s_;
  std::jthread thread_;
};

}  // namespace qelora::test
