#include "qxadc/rates.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <span>

#include "qxadc/device_type.h"

namespace qelora::qxadc {
namespace {

constexpr double kHighestRateHz = 1e6;
constexpr std::uint32_t kLargestDivider = 0xFFFF;
constexpr int kLastMode = 57;

struct FixedRate {
  std::uint8_t mode;
  double rate_hz;
};
constexpr FixedRate kKaldaRates[] = {{1, 50'000}, {2, 25'000}, {3, 5'000}, {4, 2'500}};
constexpr FixedRate kNervaRates[] = {{1, 50'000},   {2, 25'000},   {3, 5'000},    {4, 2'500},    {16, 50'000},
                                     {32, 5'000},   {33, 2'500},   {34, 500},     {48, 500'000}, {49, 400'000},
                                     {50, 250'000}, {51, 200'000}, {52, 100'000}, {53, 50'000},  {54, 25'000},
                                     {55, 5'000},   {56, 2'500},   {57, 500}};
/// By divider; a larger one gives the first.
constexpr double kMossaRatesHz[] = {2'500, 1'000, 500, 250, 100, 50};

constexpr double kUsualAdcRatesHz[] = {1e6,    500'000, 250'000, 200'000, 100'000, 50'000, 25'000, 20'000,
                                       10'000, 5'000,   2'500,   1'000,   500,     250,    100,    50};

std::optional<double> FixedRateHz(std::span<const FixedRate> rates, std::uint8_t mode) {
  const auto found = std::ranges::find(rates, mode, &FixedRate::mode);
  return found == rates.end() ? std::nullopt : std::optional(found->rate_hz);
}

/// What the divider divides, for the types and modes that have one.
double UndividedRateHz(int type, std::uint8_t mode, int channels) {
  channels = std::max(channels, 1);
  switch (type) {
    case kTypeOltra:
      return AdcClockHz(type) / channels;
    case kTypeLirra:
      return mode == 0 ? 1'000'000 : 500'000;
    case kTypePavla:
      return mode == 0 ? AdcClockHz(type) / 256
                       : AdcClockHz(type) / 1860 / std::bit_ceil(static_cast<unsigned>(std::min(channels, 16)));
    case kTypeQuenta:
      return mode <= 1 ? 100'000 : 96'000;
    default:
      return AdcClockHz(type);
  }
}

std::optional<double> Divide(double undivided_hz, std::uint32_t divider) {
  if (divider == 0 || divider > kLargestDivider || undivided_hz / divider > kHighestRateHz) return std::nullopt;
  return undivided_hz / divider;
}

std::uint32_t NearestDivider(double undivided_hz, double wanted_hz) {
  const double smallest = std::ceil(undivided_hz / kHighestRateHz);
  const double faster = std::clamp<double>(std::floor(undivided_hz / wanted_hz), smallest, kLargestDivider - 1);
  const bool slower_is_nearer = undivided_hz / faster - wanted_hz > wanted_hz - undivided_hz / (faster + 1);
  return static_cast<std::uint32_t>(faster) + slower_is_nearer;
}

}  // namespace

double AdcClockHz(int type) {
  return type == kTypePavla ? 14.88e6 : 12e6;
}

std::optional<double> AdcRateHz(int type, AdcRateCodes codes, int channels) {
  if (type == kTypeKalda) return FixedRateHz(kKaldaRates, codes.mode);
  if (type == kTypeNerva && codes.mode != 0) return FixedRateHz(kNervaRates, codes.mode);
  if (type == kTypeMossa) return kMossaRatesHz[codes.divider < std::size(kMossaRatesHz) ? codes.divider : 0];
  return Divide(UndividedRateHz(type, codes.mode, channels), codes.divider);
}

std::optional<double> DacRateHz(std::uint32_t divider) {
  return Divide(kDacClockHz, divider);
}

AdcRateCodes NearestAdcCodes(int type, double wanted_hz, int channels) {
  wanted_hz = std::min(wanted_hz, kHighestRateHz);
  AdcRateCodes best;
  double best_error_hz = std::numeric_limits<double>::infinity();
  const auto consider = [&](AdcRateCodes codes) {
    const auto rate_hz = AdcRateHz(type, codes, channels);
    if (!rate_hz || std::abs(*rate_hz - wanted_hz) >= best_error_hz) return;
    best = codes;
    best_error_hz = std::abs(*rate_hz - wanted_hz);
  };
  if (type == kTypeMossa) {
    for (std::uint32_t entry = 0; entry < std::size(kMossaRatesHz); ++entry) consider({0, entry});
    return best;
  }
  for (std::uint8_t mode = 0; mode <= kLastMode; ++mode) {
    consider({mode, NearestDivider(UndividedRateHz(type, mode, channels), wanted_hz)});
  }
  return best;
}

std::uint32_t NearestDacDivider(double wanted_hz) {
  return NearestDivider(kDacClockHz, wanted_hz);
}

std::vector<double> AdcRateList(int type, int channels) {
  std::vector<double> rates_hz;
  for (const double usual_hz : kUsualAdcRatesHz) {
    const double rate_hz = *AdcRateHz(type, NearestAdcCodes(type, usual_hz, channels), channels);
    if (rates_hz.empty() || rate_hz != rates_hz.back()) rates_hz.push_back(rate_hz);
  }
  return rates_hz;
}

std::vector<double> DacRateList() {
  return {200'000, 100'000, 50'000, 25'000, 10'000, 5'000};
}

}  // namespace qelora::qxadc
