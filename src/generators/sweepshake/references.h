#pragma once

#include <span>
#include <vector>

#include "generators/common/control/port.h"

namespace qelora::sweepshake {

// The program's published channels.
inline constexpr int kSineReference = 0;
inline constexpr int kCosineReference = 1;
inline constexpr int kReferenceCount = 2;

/// Writes the two channels that carry the drive's sine and cosine, at the rate of the echo.
class References {
 public:
  /// Silence fills what lies between the last block and this one.
  void Publish(shaker::Port& port, double start_s, std::span<const float> sine, std::span<const float> cosine);
  /// Adds silence when the channels are about to fall behind the drive's lead.
  void KeepAhead(shaker::Port& port);
  /// The next silence replaces all that lies ahead.
  void Forget() { written_s_ = 0; }

 private:
  void AddSilence(shaker::Port& port, double end_s);

  double written_s_ = 0;
  std::vector<float> zeros_;
};

}  // namespace qelora::sweepshake
