#pragma once

#include <QString>

/// What the one-channel analysers write beside their chart and into their files.
namespace qelora::analysis {

/// For who saves before the first spectrum.
inline constexpr char kNothingToSaveText[] = "Записывать нечего: спектра ещё нет";

/// Such as "31.5 Гц".
QString PeakFrequencyText(double frequency_hz);

/// For how long the extra curves have been collected.
QString ElapsedText(double elapsed_s);

/// For the headers of files: two decimals, and more below 0.1 Hz, where the slowest ranges have their lines.
QString HertzText(double frequency_hz);
/// The lines of a narrow-band spectrum: the first, the last, their step and their noise bandwidth.
QString LineRangeText(double step_hz, double rate_hz, double noise_bandwidth_hz);

}  // namespace qelora::analysis
