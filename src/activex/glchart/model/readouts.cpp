#include "activex/glchart/model/readouts.h"

#include "activex/chart/value_text.h"
#include "activex/glchart/model/axes.h"
#include "platform/numbers.h"
#include "platform/ole_date.h"
#include "platform/text.h"

namespace qelora::glchart {
namespace {

/// The fields of a point's date, which is rounded to a second unless others lie within it.
QString FormatDate(const CurveStore& store, int point, QStringView format, const QString& when_invalid) {
  constexpr int kHalfSecondMs = 500;
  const QDateTime time = platform::FromOleDate(store.Date(point), Qt::UTC);
  return time.isValid() ? time.addMSecs(store.HasFineDates() ? 0 : kHalfSecondMs).toString(format) : when_invalid;
}

}  // namespace

QString CursorXText(const ChartModel& model) {
  if (model.block.AltCoords == XMode::kDates) {
    return TimeText(model.store, model.block.Px) + ' ' + DateText(model.store, model.block.Px);
  }
  return platform::FormatNumber(platform::ReadField(model.block.FormatX), PointX(model, model.block.Px));
}

QString CurveValueText(const GraphBlock& block, int curve, double value) {
  return chart::ValueText(platform::ReadField(block.FormatY[curve]), value);
}

QString TimeText(const CurveStore& store, int point) {
  QString time = FormatDate(store, point, store.HasFineDates() ? u"HH:mm:ss.zzz" : u"HH:mm:ss", "-1:-1:-1");
  // Points whose dates are written to the second have their places between two.
  if (const double fraction = store.DateRunFraction(point); fraction >= 0) {
    if (time.endsWith(".000")) time.chop(4);
    if (!time.contains('.')) time += QString::asprintf(".%03d", Truncate(fraction * 1000));
  }
  return time;
}

QString DateText(const CurveStore& store, int point) {
  return FormatDate(store, point, u"dd/MM/yyyy", "-1/-1/-1");
}

}  // namespace qelora::glchart
