#include "automation/Filtration/response_chart.h"

#include <cmath>
#include <utility>

#include "frame/controls.h"
#include "platform/format_literal.h"

namespace qelora::filtration {
namespace {

/// So many that the first digit of the step shows.
int DecimalsFor(double step) {
  constexpr int kMostDecimals = 6;
  int decimals = 0;
  while (decimals < kMostDecimals && !(step > std::pow(10, -decimals))) ++decimals;
  return decimals;
}

}  // namespace

ResponseChart::ResponseChart() {
  constexpr int kLogarithmicScale = 1, kDecibelScale = 2, kDecibelData = 1;
  constexpr double kLowestShownDb = -150, kHighestShownDb = 300;
  frame::ApplyGraphColors(this);
  SetSize(kResponsePoints);
  SetNumVisiblePoints(kResponsePoints);
  SetXfirst(0);
  SetTypeXAxis(kLogarithmicScale);
  SetNarrowspec(1);
  SetShowScalePropPage(1);
  SetReference(1);
  SetTypeYAxis(kDecibelScale);
  SetTypeYData(kDecibelData);
  SetMakeUpor(1);
  SetUporDelta(1);
  SetUporNis(kLowestShownDb);
  SetUporVerh(kHighestShownDb);
  SetTextXAxis("Гц");
  SetTextYAxis("дБ");
  SetIsShowPropSheet(false);
}

void ResponseChart::Show(const QString& name, const Design& design) {
  constexpr double kCursorStepsInRate = 2000;
  constexpr double kLeastSpanDb = 10;
  FormatY("ЛАЧХ " + platform::AsLiteral(name) + " = %.0f дБ");
  if (std::exchange(shown_, design) == design || !(design.rate_hz > 0)) return;

  SetXend(design.rate_hz / 2);
  ShowX(0, design.rate_hz / 2);
  FormatX(QString::asprintf("Частота = %%.%df Гц", DecimalsFor(design.rate_hz / kCursorStepsInRate)));
  Paint(MeasureResponse(design.stages, design.rate_hz));
  AutoScaleY();
  // A flat response would lie on the frame.
  if (Mathdy() >= kLeastSpanDb) return;
  SetMathly(Mathly() + (Mathdy() - kLeastSpanDb) / 2);
  SetMathdy(kLeastSpanDb);
}

}  // namespace qelora::filtration
