#include "measurements/straingauge/bridge.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "dsp/statistics.h"

namespace qelora::straingauge {
namespace {

constexpr double kWeightOfNewValue = 0.07;
constexpr std::size_t kShortestPiece = 10;
constexpr double kMillivoltsPerVolt = 1000;

/// Whether a transducer's rated output and range are known, so that they scale its readings.
bool IsRated(const Settings& settings) {
  return settings.sensitivity_mv_per_v > 0 && settings.range > 0;
}

}  // namespace

void Bridge::Configure(const Settings& settings) {
  const auto scale = [](const Settings& s) {
    return std::tuple(s.sensor_kind, s.use_table, s.sensitivity_mv_per_v, s.range, s.relative, s.alternating_current,
                      s.invert);
  };
  if (scale(settings) != scale(settings_)) SmoothAnew();
  settings_ = settings;
}

void Bridge::SetTable(CalibrationTable table) {
  table_ = std::move(table);
  SmoothAnew();
}

void Bridge::SetCalibrating(bool calibrating) {
  if (std::exchange(calibrating_, calibrating) != calibrating) SmoothAnew();
  if (!calibrating) return;
  offset_ = 0;
  awaited_target_.reset();
}

void Bridge::ResetTo(double target) {
  if (calibrating_) return;
  if (restart_smoothing_) {
    awaited_target_ = target;
  } else {
    offset_ = target - smoothed_load_;
  }
}

std::span<const float> Bridge::Measure(std::span<const float> output, std::span<const float> excitation, double noise) {
  if (!settings_.relative) excitation = output;
  const auto read = [&](std::size_t first, std::size_t length) {
    return ReadStretch(output.subspan(first, length), excitation.subspan(first, length), noise);
  };
  double total = 0;
  const auto add = [&](double reading) {
    const double load = LoadOf(reading);
    total += load;
    values_.push_back(static_cast<float>(load + offset_));
  };
  const std::size_t length = output.size();
  const std::size_t pieces = CountPieces(length);
  const auto carrier = settings_.alternating_current ? dsp::CountCycles(excitation) : std::nullopt;
  values_.clear();
  carry_ = 0;

  if (settings_.alternating_current && !carrier) {
    add(settings_.relative ? NAN : 0);
  } else if (carrier && pieces == 1) {
    detector_.Tune(*carrier);
    add(read(carrier->first, carrier->Length()));
    // No more than a period: else the blocks would keep reaching back to a carrier that has stopped.
    carry_ = std::min(length - carrier->last, carrier->Length() / carrier->count);
  } else {
    if (carrier) detector_.Tune(carrier->PerSample(), length / pieces);
    for (std::size_t piece = 0; piece < pieces; ++piece) add(read(piece * length / pieces, length / pieces));
  }
  const double load = total / static_cast<double>(values_.size());
  const double weight = std::exchange(restart_smoothing_, std::isnan(load)) ? 1 : kWeightOfNewValue;
  smoothed_load_ = std::lerp(smoothed_load_, load, weight);
  if (restart_smoothing_) return values_;
  if (const auto target = std::exchange(awaited_target_, std::nullopt)) offset_ = *target - smoothed_load_;
  smoothed_offset_ = std::lerp(smoothed_offset_, offset_, weight);
  return values_;
}

double Bridge::FullScale(double largest_output) const {
  double full_scale = 0;
  if (settings_.sensor_kind == SensorKind::kGauge) {
    if (settings_.use_table) full_scale = table_.LargestValue();
  } else if (IsRated(settings_)) {
    full_scale = settings_.range;
  }
  if (full_scale > 0) return full_scale;
  return settings_.relative ? 1 : largest_output;  // Nothing scales the reading.
}

std::size_t Bridge::CountPieces(std::size_t length) const {
  if (settings_.smoothing_ms <= 0) return 1;
  const double most = static_cast<double>(length / kShortestPiece);
  return static_cast<std::size_t>(std::max(1.0, std::min(std::round(kStepMs / settings_.smoothing_ms), most)));
}

double Bridge::ReadStretch(std::span<const float> output, std::span<const float> excitation, double noise) const {
  if (!settings_.alternating_current) {
    if (!settings_.relative) return dsp::Mean(output);
    const double supply = dsp::Mean(excitation);
    return std::abs(supply) > noise ? dsp::Mean(output) / supply : NAN;
  }
  const dsp::Component signal = detector_.Detect(output);
  if (!settings_.relative) return signal.Rms();
  const dsp::Component supply = detector_.Detect(excitation);
  if (supply.Amplitude() <= noise) return NAN;
  return signal.Amplitude() * std::cos(signal.LagBehind(supply)) / supply.Amplitude();
}

double Bridge::LoadOf(double reading) const {
  // An infinite one would spoil the smoothed value for good.
  double load = std::isfinite(reading) ? reading : NAN;
  if (!calibrating_) {
    if (settings_.sensor_kind == SensorKind::kGauge) {
      if (settings_.use_table) load = table_.ValueAt(load);
    } else if (IsRated(settings_)) {
      load *= kMillivoltsPerVolt / settings_.sensitivity_mv_per_v * settings_.range;
    }
  }
  return settings_.invert ? -load : load;
}

}  // namespace qelora::straingauge
