#include "frame/decade_text.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "platform/numbers.h"

namespace qelora::frame {
namespace {

struct RateForm {
  double lowest_hz;
  double unit_hz;
  QStringView format;
};

constexpr RateForm kRateForms[] = {{1e6, 1e6, u"%3.0f МГц"}, {1e3, 1e3, u"%3.1f кГц"},   {1, 1, u"%4.2f Гц"},
                                   {0.1, 1, u"%5.3f Гц"},    {1e-4, 1e-3, u"%5.3f мГц"}, {0, 1e-6, u"%5.3f мкГц"}};

}  // namespace

QString RateText(double rate_hz) {
  const RateForm& form = *std::find_if(std::begin(kRateForms), std::end(kRateForms) - 1,
                                       [=](const RateForm& candidate) { return rate_hz >= candidate.lowest_hz; });
  return platform::FormatNumber(form.format, rate_hz / form.unit_hz);
}

QStringList DecadeTexts(double rate_hz, int decades) {
  QStringList texts;
  for (int decade = 0; decade < decades && rate_hz > 0; ++decade) texts << RateText(rate_hz / std::pow(10, decade));
  return texts;
}

}  // namespace qelora::frame
