#pragma once

#include "graphs/torsionscope/mark_counter.h"
#include "graphs/torsionscope/settings.h"
#include "measurements/encoder_common/counter_dialog.h"

namespace qelora::torsionscope {

/// A read-out's text: no decimals above 10000, one more for each decade below, and seven for what is negative.
QString FormatValue(double value);

class MainDialog : public encoder::CounterDialog<Settings, MarkCounter> {
 public:
  MainDialog();
};

}  // namespace qelora::torsionscope
