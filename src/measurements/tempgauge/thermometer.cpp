#include "measurements/tempgauge/thermometer.h"

#include "dsp/statistics.h"

namespace qelora::tempgauge {
namespace {

/// The sensor's resistance over its nominal one, which is 50 or 100 Ω, whichever the voltages suggest.
double DirectCurrentRatio(double voltage_ratio) {
  constexpr double kReferenceOhms = 510;
  constexpr double kLowestRatioOf100Ohms = 0.16;
  const double nominal_ohms = voltage_ratio < kLowestRatioOf100Ohms ? 50 : 100;
  return kReferenceOhms * voltage_ratio / nominal_ohms;
}

double Celsius(const Circuit& circuit, double resistance_ratio) {
  const double alpha = circuit.sensor.alpha;
  return (resistance_ratio / (1 + alpha * circuit.offset_deg) - 1) / alpha;
}

}  // namespace

double Thermometer::Measure(const Circuit& circuit, std::span<const float> measured, std::span<const float> reference) {
  if (circuit.excitation == Excitation::kDirect) {
    return Celsius(circuit, DirectCurrentRatio(dsp::Mean(measured) / dsp::Mean(reference)));
  }
  const auto cycles = dsp::CountCycles(measured);
  if (!cycles) return 0;
  detector_.Tune(*cycles);
  const double share =
      detector_.Detect(cycles->Of(measured)).Amplitude() / detector_.Detect(cycles->Of(reference)).Amplitude();
  return Celsius(circuit, share / (1 - share));
}

}  // namespace qelora::tempgauge
