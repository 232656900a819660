#pragma once

#include "measurements/Encoder/edge_counter.h"
#include "measurements/Encoder/settings.h"
#include "measurements/encoder_common/counter_dialog.h"

namespace qelora::encoder {

/// A read-out's text: four decimals from 1 to 100, one fewer for each decade above, and up to seven below.
QString FormatAdaptive(double value);

class MainDialog : public CounterDialog<Settings, EdgeCounter> {
 public:
  MainDialog();
};

}  // namespace qelora::encoder
