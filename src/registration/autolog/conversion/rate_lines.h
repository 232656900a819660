#pragma once

#include <QString>
#include <optional>

#include "registration/autolog/conversion/data_file.h"

namespace qelora::autolog {

/// A file's sampling rate, and the values of the header lines that state it and the upper frequency.
struct RateLines {
  double rate_hz = 0;
  QString frq = {};
  QString frh = "100 ";
};

/// `base_hz` is the recorder's clock. Empty when the header gives no rate.
std::optional<RateLines> WriteConfigScript(int type, double base_hz, const CardFileHeader& header);

}  // namespace qelora::autolog
