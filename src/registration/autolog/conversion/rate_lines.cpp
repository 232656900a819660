#include "registration/autolog/conversion/rate_lines.h"

#include <algorithm>

#include "platform/numbers.h"
#include "qxadc/device_type.h"
#include "qxadc/rates.h"
#include "registration/autolog/conversion/number_text.h"

namespace qelora::autolog {
namespace {

constexpr int kLastKaldaCode = 4;

std::uint8_t ModeOf(int code) {
  return std::min(code, 0xFF);
}

QString UpperText(double rate_hz) {
  return platform::FormatNumber(u"%7.2f", rate_hz / 2);
}

/// The rate that a code stands for by itself; 0 for any other code.
double RateOfCodeHz(int code) {
  // Modules measure at these too, but do not record.
  const bool is_live_only = code == 5 || (code >= 35 && code <= 40);
  if (code == 0 || is_live_only) return 0;
  return qxadc::AdcRateHz(qxadc::kTypeNerva, {ModeOf(code)}, 1).value_or(0);
}

std::optional<RateLines> CodedLines(int type, int code) {
  const double rate_hz = RateOfCodeHz(code);
  if (rate_hz == 0 || (type == qxadc::kTypeKalda && code > kLastKaldaCode)) return std::nullopt;
  RateLines lines{rate_hz, platform::FormatNumber(u"%.0f.", rate_hz)};
  if (type == qxadc::kTypeKalda || code > kLastKaldaCode) lines.frh = UpperText(rate_hz);
  return lines;
}

std::optional<double> DividedRateHz(int type, double base_hz, const CardFileHeader& header) {
  constexpr double kFastestPavlaHz = 500'000;
  constexpr double kPavlaStandInHz = 500;
  qxadc::RateLaw law(type);
  law.clock_hz = base_hz;
  const std::uint32_t divider = std::max<int>(header.divider, type == qxadc::kTypePavla);
  const auto rate_hz = qxadc::AdcRateHz(law, {ModeOf(header.rate_code), divider}, header.channels);
  // With a clock and a divider, only a rate beyond all modules' is refused.
  if (type == qxadc::kTypePavla && base_hz > 0 && (!rate_hz || *rate_hz > kFastestPavlaHz)) return kPavlaStandInHz;
  return rate_hz;
}

}  // namespace

std::optional<RateLines> WriteConfigScript(int type, double base_hz, const CardFileHeader& header) {
  using namespace qxadc;
  if (type == kTypeKalda || (type == kTypeNerva && header.rate_code != 0)) return CodedLines(type, header.rate_code);
  constexpr int kDividingTypes[] = {kTypeKalda2, kTypeOltra,  kTypeNerva, kTypeLirra,
                                    kTypePavla,  kTypeQuenta, kTypeMossa};
  if (std::ranges::count(kDividingTypes, type) == 0) return std::nullopt;
  const auto rate_hz = DividedRateHz(type, base_hz, header);
  if (!rate_hz) return std::nullopt;
  return RateLines{*rate_hz, RateText(*rate_hz), UpperText(*rate_hz)};
}

}  // namespace qelora::autolog
