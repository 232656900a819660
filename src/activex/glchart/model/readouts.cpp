#include "activex/glchart/model/readouts.h"

#include "activex/chart/value_text.h"
#include "activex/glchart/model/axes.h"
#include "platform/numbers.h"
#include "platform/ole_date.h"
#include "platform/text.h"

namespace qelora::glchart {
namespace {

constexpr int kHalfSecondMs = 500;

/// The fields of the date and `later_ms` after it.
QString FormatDate(double ole_date, int later_ms, QStringView format, const QString& when_invalid) {
  const QDateTime time = platform::FromOleDate(ole_date, Qt::UTC);
  return time.isValid() ? time.addMSecs(later_ms).toString(format) : when_invalid;
}

QString CursorDateText(const ChartModel& model) {
  const double fraction = model.store.DateRunFraction(model.block.Px);
  const QString milliseconds = fraction < 0 ? QString() : QString::asprintf(".%03d", Truncate(fraction * 1000));
  return TimeText(model.store, model.block.Px) + milliseconds + ' ' + DateText(model.store.Date(model.block.Px));
}

}  // namespace

QString CursorXText(const ChartModel& model) {
  if (model.block.AltCoords == XMode::kDates) return CursorDateText(model);
  return platform::FormatNumber(platform::ReadField(model.block.FormatX), PointX(model, model.block.Px));
}

QString CurveValueText(const GraphBlock& block, int curve, double value) {
  return chart::ValueText(platform::ReadField(block.FormatY[curve]), value);
}

QString TimeText(const CurveStore& store, int point) {
  const bool is_fine = store.HasFineDates();
  return FormatDate(store.Date(point), is_fine ? 0 : kHalfSecondMs, is_fine ? u"HH:mm:ss.zzz" : u"HH:mm:ss",
                    "-1:-1:-1");
}

QString DateText(double ole_date) {
  return FormatDate(ole_date, kHalfSecondMs, u"dd/MM/yyyy", "-1/-1/-1");
}

}  // namespace qelora::glchart
