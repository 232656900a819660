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
  constexpr double kFewestOhmsOf100 = 81.6;
  constexpr int kLongerThanALooseContact = 20;
  const double likely = ohms < kFewestOhmsOf100 ? 50 : 100;
  const bool is_known = nominal_ohms_ > 0;
  const bool is_sensor = ohms > 30 && ohms < 400;
  // One of 100 Ω would be below -99 °C, or one of 50 Ω above 290 °C.
  const bool is_certain = ohms < 60 || ohms > 105;

  const bool is_another = is_sensor && likely != nominal_ohms_ && (is_certain || !is_known);
  blocks_of_another_ = is_another ? blocks_of_another_ + 1 : 0;
  const bool is_known_at_once = is_certain && !is_known;
  if (is_another && (is_known_at_once || blocks_of_another_ == kLongerThanALooseContact)) nominal_ohms_ = likely;
  return nominal_ohms_ > 0 ? nominal_ohms_ : likely;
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
