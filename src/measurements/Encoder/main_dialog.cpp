#include "measurements/Encoder/main_dialog.h"

#include <cmath>

#include "frame/value_format.h"

namespace qelora::encoder {

QString FormatAdaptive(double value) {
  constexpr frame::DecimalLadder kFromOne{.top = 100'000, .fewest = 0, .most = 4, .by_magnitude = true};
  // A tenth and a hundredth belong to the decade above them.
  constexpr frame::DecimalLadder kBelowOne{.top = 0.1 * (1 - 1e-12), .fewest = 5, .most = 7, .by_magnitude = true};
  return frame::FormatByMagnitude(value, std::abs(value) >= 1 ? kFromOne : kBelowOne);
}

MainDialog::MainDialog()
    : CounterDialog(kProgram, {.caption = kProgram.title,
                               .use_b = "Фаза В",
                               .auto_threshold = "Автопорог",
                               .threshold_format = u"%.4f",
                               .format_value = FormatAdaptive}) {}

}  // namespace qelora::encoder
