#pragma once

#include "formats/spectrogram_file.h"

namespace qelora::activex {

/// The captions and units that a read-out format names, as in "Частота %7.2fГц  время %5.1f с  уровень %7.2f дБ".
/// Between two numbers the first word is a unit and the rest the next caption; a single word there is a caption,
/// unless it is written close up to the number.
formats::SpectrogramAxes AxesOfReadoutFormat(const QString& format);

/// The format for a cell that has no level: its unit goes with the number.
QString WithoutLevel(const QString& format);

}  // namespace qelora::activex
