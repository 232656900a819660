#include "measurements/tempgauge/thermometer.h"

#include <cmath>
#include <numbers>

#include "dsp/statistics.h"

namespace qelora::tempgauge {
namespace {

double Celsius(const Circuit& circuit, double resistance_ratio) {
  const double alpha = circuit.sensor.alpha;
  return (resistance_ratio / (1 + alpha * circuit.offset_deg) - 1) / alpha;
}

/// Whether neither is `factor` times the other.
bool AreNear(double a, double b, double factor) {
  return a < factor * b && b < factor * a;
}

}  // namespace

void SensorKind::Follow(double before_ohms, double now_ohms) {
  constexpr double kFewestOhms = 10;
  constexpr double kMostOhms = 400;
  if (!(now_ohms > kFewestOhms && now_ohms < kMostOhms)) return;  // A wire is broken or shorted.

  constexpr double kSteady = 1.05;
  constexpr double kJump = std::numbers::sqrt2;  // Sensors of the two kinds differ by 2 at one temperature.
  if (known_ohms > 0 && !AreNear(before_ohms, now_ohms, kSteady)) return;  // One is being changed for another.
  if (AreNear(known_ohms, now_ohms, kJump)) {
    known_ohms = now_ohms;
    return;
  }
  constexpr double kFewestOhmsOf100 = 81.6;
  nominal_ohms = now_ohms < kFewestOhmsOf100 ? 50 : 100;
  const double ratio = now_ohms / nominal_ohms;
  const bool is_near_room_temperature = ratio > 0.9 && ratio < 1.25;
  known_ohms = is_near_room_temperature ? now_ohms : 0;
}

double Thermometer::Measure(const Circuit& circuit, const Signal& measured, const Signal& reference) {
  if (circuit.excitation == Excitation::kDirect) return MeasureDirect(circuit, measured, reference);
  const auto cycles = dsp::CountCycles(measured.samples);
  if (!cycles) return NAN;
  detector_.Tune(*cycles);
  const double across_sensor = detector_.Detect(cycles->Of(measured.samples)).Amplitude();
  const double across_both = detector_.Detect(cycles->Of(reference.samples)).Amplitude();
  if (across_sensor <= measured.noise || across_both <= reference.noise) return NAN;
  const double share = across_sensor / across_both;
  return Celsius(circuit, share / (1 - share));
}

double Thermometer::MeasureDirect(const Circuit& circuit, const Signal& measured, const Signal& reference) {
  if (std::abs(dsp::Mean(reference.samples)) <= reference.noise) return NAN;
  const auto ohms = [&](std::size_t first, std::size_t length) {
    constexpr double kReferenceOhms = 510;
    return kReferenceOhms * dsp::Mean(measured.samples.subspan(first, length)) /
           dsp::Mean(reference.samples.subspan(first, length));
  };
  const std::size_t length = measured.samples.size();
  kind_.Follow(ohms(0, length / 2), ohms(length / 2, length - length / 2));
  return Celsius(circuit, ohms(0, length) / kind_.nominal_ohms);
}

}  // namespace qelora::tempgauge
