#include "generators/common/shocks/series_facts.h"

#include "generators/common/control/motion.h"

namespace qelora::shaker {

QString SeriesFacts::AmplitudeText() const {
  return QString("Амплитуда удара %1 %2 ").arg(AccelerationText(amplitude), unit);
}

QStringList Series::DocumentLines(const QString& first, const QString& second) const {
  return {first,
          second,
          facts.CountText(results.status.shocks_done),
          facts.TotalTimeText(),
          facts.test.ElapsedTimeText(),
          facts.device_text,
          facts.test.ShakerText(),
          MomentText(facts.moment)};
}

}  // namespace qelora::shaker
