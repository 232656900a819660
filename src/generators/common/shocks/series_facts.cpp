#include "generators/common/shocks/series_facts.h"

namespace qelora::shaker {

QString SeriesFacts::AmplitudeText() const {
  return QString::asprintf("Амплитуда удара %.1f %s ", amplitude, qUtf8Printable(unit));
}

QStringList Series::DocumentLines(const QString& first, const QString& second) const {
  return {first,
          second,
          facts.CountText(facts.count),
          facts.TotalTimeText(),
          facts.test.ElapsedTimeText(),
          facts.device_text,
          facts.test.ShakerText(),
          MomentText(facts.moment)};
}

}  // namespace qelora::shaker
