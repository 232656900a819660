#pragma once

#include <QString>
#include <optional>

#include "registration/autolog/conversion/data_file.h"

namespace qelora::autolog {

/// The rate that a code stands for by itself; 0 for any other code.
double RateOfCodeHz(int code);

/// The lines of a signal header that state the sampling rate and the upper frequency, without their ends.
struct RateLines {
  QString frq;
  QString frh = "FRH 100 ";

  /// The FRQ line's number without its fraction, but at least 1.
  int WholeRateHz() const;
};

/// `base_hz` is the recorder's clock. Empty when the header gives no rate.
std::optional<RateLines> WriteConfigScript(int type, double base_hz, const CardFileHeader& header);

}  // namespace qelora::autolog
