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

SensorKind SensorKind::OfAnotherSensor() const {
  SensorKind kind;
  kind.former_ohms_ = kind.likely_ohms_ = nominal_ohms_ > 0 ? nominal_ohms_ : likely_ohms_;
  return kind;
}

double SensorKind::Follow(double ohms) {
  // Until the kind is known, the last one is taken as long as a platinum sensor would be between -60 and 200 °C.
  const double fewest_ohms_of_100 = former_ohms_ == 50 ? 90 : former_ohms_ == 100 ? 74 : 81.6;
  // While a sensor is being plugged in, it seems to have any resistance.
  constexpr int kLongerThanALooseContact = 20;
  const double likely = ohms < fewest_ohms_of_100 ? 50 : 100;
  const bool is_sensor = ohms > 30 && ohms < 400;
  // One of 100 Ω would be below -99 °C, or one of 50 Ω above 290 °C.
  const bool is_certain = ohms < 60 || ohms > 105;

  const bool is_another = is_sensor && (nominal_ohms_ == 0 || (is_certain && likely != nominal_ohms_));
  blocks_of_another_ = is_another ? blocks_of_another_ + 1 : 0;
  if (blocks_of_another_ == kLongerThanALooseContact) nominal_ohms_ = likely;
  latest_ohms_ = is_sensor && is_certain ? likely : 0;
  if (is_sensor) likely_ohms_ = likely;
  return nominal_ohms_ > 0 ? nominal_ohms_ : likely;
}

void Thermometer::TurnTo(std::int32_t channel_id, bool is_recorded) {
  const Channel channel{is_recorded, channel_id};
  // Nobody turns away before the reading is the sensor's.
  if (channel != channel_) kind().SetNominalOhms(kind().NominalOhms());
  kinds_.try_emplace(channel, kind().OfAnotherSensor());
  channel_ = channel;
  if (!is_recorded) std::erase_if(kinds_, [](const auto& known) { return known.first.first; });
}

double Thermometer::Measure(const Circuit& circuit, const Signal& measured, const Signal& reference) {
  if (circuit.excitation == Excitation::kDirect) {
    constexpr double kReferenceOhms = 510;
    const double across_reference = dsp::Mean(reference.samples);
    if (std::abs(across_reference) <= reference.noise) return NAN;
    const double ohms = kReferenceOhms * dsp::Mean(measured.samples) / across_reference;
    return Celsius(circuit, ohms / kind().Follow(ohms));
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
