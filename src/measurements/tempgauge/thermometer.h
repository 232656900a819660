#pragma once

#include <span>

#include "dsp/quadrature.h"

namespace qelora::tempgauge {

/// A class of resistance thermometers. W is the resistance at 100 °C over that at 0 °C.
struct Sensor {
  const char* name;
  /// (W - 1) / 100, per °C.
  double alpha;
};

inline constexpr Sensor kSensors[] = {{"Pt W=1.391", 0.00391},
                                      {"Pt W=1.385", 0.00385},
                                      {"Cu W=1.428", 0.00428},
                                      {"Cu W=1.426", 0.00426},
                                      {"Nc W=1.617", 0.00617}};

enum class Excitation {
  /// One current flows through the sensor and through a resistor of 510 Ω, whose voltage is the reference.
  kDirect,
  /// The sensor is in series with a resistor of its nominal value, and the reference is the voltage across both.
  kAlternating,
};

struct Circuit {
  Excitation excitation = Excitation::kAlternating;
  Sensor sensor = kSensors[0];
  /// The reading, without an offset, that is to become 0 °C.
  double offset_deg = 0;
};

class Thermometer {
 public:
  /// °C, by the linear law, from the voltage across the sensor and the reference. Not finite without a reference; 0
  /// when an alternating voltage has less than one whole period.
  double Measure(const Circuit& circuit, std::span<const float> measured, std::span<const float> reference);

 private:
  dsp::QuadratureDetector detector_;
};

}  // namespace qelora::tempgauge
