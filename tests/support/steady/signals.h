#pragma once

#include <QString>
#include <cstdint>
#include <vector>

#include "support/rig.h"

namespace qelora::test {

inline constexpr double kRateHz = 25'000;

/// A steady signal. An input has its name, and a channel that is published in its place "published <name>".
struct Signal {
  struct Wave {
    double hz;
    double peak_v;
    double degrees = 0;
  };

  const char* name;
  std::vector<Wave> sines = {};
  std::vector<Wave> squares = {};
  double dc_v = 0;
  double noise_v = 0;
  /// Of the noise, which is the same in all signals.
  int delay_samples = 0;
  const char* unit = "mV";
  double volts_per_unit = 0.001;

  QString Terms() const;
  /// Sample n in the signal's unit.
  float Sample(std::int64_t n) const;
};

const Signal& FindSignal(const QString& name);

/// The module that goes and comes back, with the signals of single channels.
RigModule FirstModule();
/// It stays, has an output, and gives what belongs to a signal of the first one.
RigModule SecondModule();

/// Has both begin on one sample, for a server that starts afterwards.
void PutModulesInLine();

}  // namespace qelora::test
