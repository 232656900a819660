#include "automation/Filtration/summary.h"

#include <algorithm>

#include "platform/numbers.h"

namespace qelora::filtration {

QStringList WeightingNames() {
  return {"Wb", "Wc", "Wd", "We", "Wf", "Wh", "Wj", "Wk", "Wm", "Fh", "Fk", "Fm", "A", "B", "C", "D"};
}

QString FormatTrimmed(double value) {
  QString text = platform::FormatNumber(u"%f", value);
  while (text.endsWith('0')) text.chop(1);
  if (text.endsWith('.')) text.chop(1);
  return text;
}

QStringList DescribeStages(const Stages& stages) {
  const auto with_value = [](const char* name, double value) {
    return name + platform::FormatNumber(u"(%.2f)", value);
  };
  QStringList parts;
  if (stages.low_pass_on && stages.high_pass_on) {
    const auto [lower_hz, upper_hz] = std::minmax(stages.low_pass_hz, stages.high_pass_hz);
    parts << (stages.IsBandPass() ? "ППФ" : "ПЗФ") + platform::FormatNumbers(u"(%.2f, %.2f)", {lower_hz, upper_hz});
  } else if (stages.low_pass_on) {
    parts << with_value(kLowPassName, stages.low_pass_hz);
  } else if (stages.high_pass_on) {
    parts << with_value(kHighPassName, stages.high_pass_hz);
  }
  const int integrations = static_cast<int>(stages.mode) - static_cast<int>(Mode::kLinear);
  if (integrations != 0) parts << (integrations < 0 ? "Диф." : "Инт.") + QString::number(std::abs(integrations));
  if (stages.weighting_on) {
    parts << QString("Част. корр.(%1)").arg(WeightingNames().value(static_cast<int>(stages.weighting_kind)));
  }
  if (stages.envelope_on) parts << with_value(kEnvelopeName, stages.envelope_time_s * 1000);
  if (stages.octave_on) {
    const char* name = stages.octave_fraction == dsp::OctaveFraction::kOctave ? "Окт." : "Третьокт.";
    parts << QString("%1(%2)").arg(name, FormatTrimmed(stages.octave_centre_hz));
  }
  return parts;
}

Stages StagesLeftOut(Stages wanted, const Stages& running) {
  if (running.mode == wanted.mode) wanted.mode = Mode::kLinear;
  for (const auto on :
       {&Stages::low_pass_on, &Stages::high_pass_on, &Stages::envelope_on, &Stages::weighting_on, &Stages::octave_on}) {
    if (running.*on) wanted.*on = 0;
  }
  return wanted;
}

}  // namespace qelora::filtration
