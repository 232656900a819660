#pragma once

#include <QString>
#include <stdexcept>

#include "support/process.h"

namespace qelora::test {

/// A holder of DAC channel 0 in a process of its own.
class PeerWriter : public Process {
 public:
  PeerWriter() : Process("client_peer") {
    WriteLine("dac 0");
    if (ReadLine() != "0") throw std::runtime_error("the output cannot be taken");
  }

  /// Queues a file of float32 millivolts, and returns the channel time at which they begin.
  double Queue(const QString& path, double lead_s = 0.3) {
    WriteLine("queue 0 " + path + ' ' + QString::number(lead_s));
    bool is_queued = false;
    const double start_s = ReadLine().toDouble(&is_queued);
    if (!is_queued) throw std::runtime_error("the signal is refused");
    return start_s;
  }
};

}  // namespace qelora::test
