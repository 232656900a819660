#include "viewer/recbrowse/data/signal_descriptor.h"

#include <QDateTime>
#include <algorithm>
#include <cmath>

namespace qelora::recbrowse {

QString SignalDescriptor::NameOf(Averaging averaging) {
  switch (averaging) {
    case Averaging::kMean:
      return "Среднее";
    case Averaging::kMsr:
      return "СКО";
    case Averaging::kMax:
      return "Максимум";
    case Averaging::kMin:
      return "Минимум";
    case Averaging::kNone:
      break;
  }
  return "Нет";
}

std::int64_t WholeSeconds(double time_s) {
  constexpr double kAgesS = 1e11;
  return std::isnan(time_s) ? 0 : static_cast<std::int64_t>(std::clamp(time_s, -kAgesS, kAgesS));
}

QString ClockText(double time_s) {
  return QDateTime::fromSecsSinceEpoch(WholeSeconds(time_s), Qt::UTC).toString("HH:mm:ss");
}

}  // namespace qelora::recbrowse
