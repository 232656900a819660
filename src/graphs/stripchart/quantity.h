#pragma once

#include <QString>
#include <cstdint>

namespace qelora::stripchart {

/// What a row measures. The numbers are stored.
enum class Kind : std::int32_t {
  kRms,
  kAmplitude,  ///< half the span
  kPeak,       ///< from the mean
  kPeakToPeak,
  kDc,
  kRmsDb,
  kAmplitudeDb,  ///< of √2 × RMS
  kPeakDb,
  kPeakToPeakDb,
  kDcDb,
  kFrequency,
  kRpm,
  kPhase,
};
inline constexpr int kKinds = 13;

constexpr bool IsInDecibels(Kind kind) {
  return kind >= Kind::kRmsDb && kind <= Kind::kDcDb;
}

/// The phase's labels name the reference frequency.
QString LongLabel(Kind kind, double reference_hz);
QString ShortLabel(Kind kind, double reference_hz);

/// The unit on the screen.
QString ShownUnit(Kind kind, const QString& channel_unit);
/// The unit in a file's header, where levels in decibels keep the channel's.
QString FiledUnit(Kind kind, const QString& channel_unit);

}  // namespace qelora::stripchart
