#include "graphs/torsionscope/main_dialog.h"

#include "frame/about_box.h"
#include "frame/value_format.h"

namespace qelora::torsionscope {

QString FormatValue(double value) {
  return frame::FormatByMagnitude(value, {.top = 10'000, .fewest = 0, .most = 7});
}

MainDialog::MainDialog()
    : CounterDialog(kProgram, {.caption = kProgram.name,
                               .use_b = "Фаза B",
                               .auto_threshold = "Авто порог",
                               .threshold_format = u"%7.4f",
                               .format_value = FormatValue}) {
  frame::AddAboutBox(*this, "О программе", "torsionscope, версия 1.0");
}

}  // namespace qelora::torsionscope
