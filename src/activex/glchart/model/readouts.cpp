#include "activex/glchart/model/readouts.h"

#include "activex/chart/value_text.h"
#include "activex/glchart/model/axes.h"
#include "platform/numbers.h"
#include "platform/ole_date.h"
#include "platform/text.h"

namespace qelora::glchart {
namespace {

/// The date's fields to the nearest second.
QString FormatDate(double ole_date, QStringView format, const QString& when_invalid) {
  const QDateTime time = platform::FromOleDate(ole_date, Qt::UTC);
  return time.isValid() ? time.addMSecs(500).toString(format) : when_invalid;
}

QString CursorDateText(const ChartModel& model) {
  const double date = model.store.Date(model.block.Px);
  const double fraction = model.store.DateRunFraction(model.block.Px);
  const QString milliseconds = fraction < 0 ? QString() : QString::asprintf(".%03d", Truncate(fraction * 1000));
  return TimeText(date) + milliseconds + ' ' + DateText(date);
}

}  // namespace

QString CursorXText(const ChartModel& model) {
  if (model.block.AltCoords == XMode::kDates) return CursorDateText(model);
  return platform::FormatNumber(platform::ReadField(model.block.FormatX), PointX(model, model.block.Px));
}

QString CurveValueText(const GraphBlock& block, int curve, double value) {
  return chart::ValueText(platform::ReadField(block.FormatY[curve]), value);
}

QString TimeText(double ole_date) {
  return FormatDate(ole_date, u"HH:mm:ss", "-1:-1:-1");
}

QString DateText(double ole_date) {
  return FormatDate(ole_date, u"dd/MM/yyyy", "-1/-1/-1");
}

}  // namespace qelora::glchart
