#include "measurements/tempgauge/thermometer.h"

#include <cmath>

#include "dsp/statistics.h"

namespace qelora::tempgauge {
namespace {

double Celsius(const Circuit& circuit, double resistance_ratio) {
  const double alpha = circuit.sensor.alpha;
  return (resistance_ratio / (1 + alpha * circuit.offset_deg) - 1) / alpha;
}

}  // namespace

double SensorKind::Follow(double ohms) {
  double seen = nominal_ohms_;
  if (ohms > 30 && ohms < 60) seen = 50;     // One of 100 Ω would be below -99 °C.
  if (ohms > 105 && ohms < 400) seen = 100;  // One of 50 Ω would be above 290 °C.

  constexpr int kLongerThanALooseContact = 20;
  blocks_of_another_ = seen == nominal_ohms_ ? 0 : blocks_of_another_ + 1;
  if (nominal_ohms_ == 0 || blocks_of_another_ == kLongerThanALooseContact) nominal_ohms_ = seen;

  constexpr double kFewestOhmsOf100 = 81.6;
  if (nominal_ohms_ > 0) return nominal_ohms_;
  return ohms < kFewestOhmsOf100 ? 50 : 100;
}

double Thermometer::Measure(const Circuit& circuit, const Signal& measured, const Signal& reference) {
  if (circuit.excitation == Excitation::kDirect) {
    constexpr double kReferenceOhms = 510;
    const double across_reference = dsp::Mean(reference.samples);
    if (std::abs(across_reference) <= reference.noise) return NAN;
    const double ohms = kReferenceOhms * dsp::Mean(measured.samples) / across_reference;
    return Celsius(circuit, ohms / kind_.Follow(ohms));
  }
  const auto cycles = dsp::CountCycles(measured.samples);
  if (!cycles) return NAN;
  detector_.Tune(*cycles);
  const double across_sensor = detector_.Detect(cycles->Of(measured.samples)).Amplitude();
  const double across_both = detector_.Detect(cycles->Of(reference.samples)).Amplitude();
  if (across_sensor <= measured.noise || across_both <= reference.noise) return NAN;
  const double share = across_sensor / across_both;
  return Celsius(circuit, share / (1 - share));
}

}  // namespace qelora::tempgauge
