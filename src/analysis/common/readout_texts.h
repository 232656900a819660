#pragma once

#include <QString>

/// What the one-channel analysers write beside their chart.
namespace qelora::analysis {

/// Such as "31.5 Гц".
QString PeakFrequencyText(double frequency_hz);

/// For how long the extra curves have been collected.
QString ElapsedText(double elapsed_s);

}  // namespace qelora::analysis
