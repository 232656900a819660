#pragma once

#include <cstdint>
#include <map>
#include <utility>

#include "dsp/quadrature.h"
#include "measurements/common/signal.h"

namespace qelora::tempgauge {

using measurements::Signal;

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

/// What a sensor with direct current has at 0 °C: 50 or 100 Ω. A hot one of the first kind and a cold one of the second
/// have the same resistance, so the likelier kind soon stands, until a resistance comes that only the other one has.
class SensorKind {
 public:
  /// 0 until it has been learned. Of a sensor that was looked at briefly, the last block may tell it.
  double NominalOhms() const { return nominal_ohms_ > 0 ? nominal_ohms_ : latest_ohms_; }
  void SetNominalOhms(double ohms) { nominal_ohms_ = ohms == 50 || ohms == 100 ? ohms : 0; }

  /// Takes the resistance of the next block. The result is what to take for the nominal one.
  double Follow(double ohms);
  /// What to begin with for another sensor, which is probably of the same kind.
  SensorKind OfAnotherSensor() const;

 private:
  double nominal_ohms_ = 0;
  double latest_ohms_ = 0;  ///< By the last block alone, if only one kind can have had its resistance.
  double likely_ohms_ = 0;  ///< By the last block of any sensor. Only the next one begins with it.
  double former_ohms_ = 0;  ///< Of the sensor before this one.
  int blocks_of_another_ = 0;
};

class Thermometer {
 public:
  /// °C, by the linear law, from the voltage across the sensor and the reference. Not finite while the reference is no
  /// more than noise, nor when an alternating voltage is, or has less than one whole period.
  double Measure(const Circuit& circuit, const Signal& measured, const Signal& reference);

  /// From now on `Measure` gets the voltage of that channel, which has a sensor of its own. In a record the identity is
  /// only a place, where the next record has another sensor, so a live channel ends what is known of it.
  void TurnTo(std::int32_t channel_id, bool is_recorded = false);
  SensorKind& kind() { return kinds_[channel_]; }

 private:
  using Channel = std::pair<bool, std::int32_t>;  ///< Whether it is recorded, and its identity.

  dsp::QuadratureDetector detector_;
  Channel channel_{false, -1};
  std::map<Channel, SensorKind> kinds_;
};

}  // namespace qelora::tempgauge
