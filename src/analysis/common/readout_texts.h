#pragma once

#include <QString>

/// What the analysers write on and beside their charts and into their files.
namespace qelora::analysis {

/// For who saves before the first spectrum.
inline constexpr char kNothingToSaveText[] = "Записывать нечего: спектра ещё нет";

/// Such as "31.5 Гц".
QString PeakFrequencyText(double frequency_hz);
/// `unit` is that of the linear scale.
QString PeakLevelText(double level, bool decibels, const QString& unit);

/// The end of a read-out format for a linear level, which may be far below 1 and far above: six digits and the unit.
QString LinearLevelFormat(const QString& unit);
/// A read-out format that ends with a level. `decibel_format` has it in decibels, still without the unit.
QString LevelReadout(const QString& decibel_format, bool decibels, const QString& unit);

/// For how long the extra curves have been collected.
QString ElapsedText(double elapsed_s);

/// For the headers of files: two decimals, and more below 0.1 Hz, where the slowest ranges have their lines.
QString HertzText(double frequency_hz);
/// The lines of a narrow-band spectrum: the first, the last, their step and their noise bandwidth.
QString LineRangeText(double step_hz, double rate_hz, double noise_bandwidth_hz);

}  // namespace qelora::analysis
