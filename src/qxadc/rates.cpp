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
constexpr FixedRate kNervaRates[] = {{1, 50'000},   {2, 25'000},   {3, 5'000},    {4, 2'500},    {5, 500},
                                     {16, 50'000},  {32, 5'000},   {33, 2'500},   {34, 500},     {35, 1'000},
                                     {36, 10'000},  {37, 50'000},  {38, 250},     {39, 100},     {40, 25'000},
                                     {48, 500'000}, {49, 400'000}, {50, 250'000}, {51, 200'000}, {52, 100'000},
                                     {53, 50'000},  {54, 25'000},  {55, 5'000},   {56, 2'500},   {57, 500}};
constexpr std::uint32_t kNervaDividers[] = {160, 200, 320, 400, 800};
/// By divider; a larger one gives the first.
constexpr double kMossaRatesHz[] = {2'500, 1'000, 500, 250, 100, 50};

constexpr double kUsualAdcRatesHz[] = {1e6,    500'000, 250'000, 200'000, 100'000, 50'000, 25'000, 20'000,
                                       10'000, 5'000,   2'500,   1'000,   500,     250,    100,    50};

constexpr double kUsualDacRatesHz[] = {200'000, 100'000, 50'000, 25'000, 10'000, 5'000};

bool HasMossaRates(int type) {
  return type == kTypeRinna || type == kTypeMossa;
}

void AddIfNew(std::optional<double> rate_hz, std::vector<double>& rates_hz) {
  if (rate_hz && (rates_hz.empty() || *rate_hz != rates_hz.back())) rates_hz.push_back(*rate_hz);
}

std::optional<double> FixedRateHz(std::span<const FixedRate> rates, std::uint8_t mode) {
  const auto found = std::ranges::find(rates, mode, &FixedRate::mode);
  return found == rates.end() ? std::nullopt : std::optional(found->rate_hz);
}

/// What the divider divides, for the types and modes that have one.
double UndividedRateHz(const RateLaw& law, std::uint8_t mode, int channels) {
  channels = std::max(channels, 1);
  switch (law.type) {
    case kTypeOltra:
      return law.clock_hz / channels;
    case kTypeLirra:
      return mode == 0 ? 1'000'000 : 500'000;
    case kTypePavla:
      return mode == 0 ? law.clock_hz / 256
                       : law.clock_hz / 1860 / std::bit_ceil(static_cast<unsigned>(std::min(channels, 16)));
    case kTypeQuenta:
      return mode <= 1 ? 100'000 : 96'000;
    default:
      return law.clock_hz;
  }
}

std::optional<double> Divide(double undivided_hz, std::uint32_t divider) {
  if (divider == 0 || divider > kLargestDivider) return std::nullopt;
  const double rate_hz = undivided_hz / divider;
  return rate_hz > 0 && rate_hz <= kHighestRateHz ? std::optional(rate_hz) : std::nullopt;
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

std::optional<double> AdcRateHz(const RateLaw& law, AdcRateCodes codes, int channels) {
  switch (law.rule) {
    case RateRule::kSensorModes:
      return FixedRateHz(kNervaRates, codes.mode);
    case RateRule::kSensorDividers:
      if (std::ranges::count(kNervaDividers, codes.divider) == 0) return std::nullopt;
      [[fallthrough]];
    case RateRule::kDivider:
      return codes.mode == law.mode ? Divide(law.clock_hz, codes.divider) : std::nullopt;
    case RateRule::kOfType:
      break;
  }
  if (law.type == kTypeKalda) return FixedRateHz(kKaldaRates, codes.mode);
  if (law.type == kTypeNerva && codes.mode != 0) return FixedRateHz(kNervaRates, codes.mode);
  if (HasMossaRates(law.type)) return kMossaRatesHz[codes.divider < std::size(kMossaRatesHz) ? codes.divider : 0];
  return Divide(UndividedRateHz(law, codes.mode, channels), codes.divider);
}

std::optional<double> DacRateHz(std::uint32_t divider, double clock_hz) {
  return Divide(clock_hz, divider);
}

AdcRateCodes NearestAdcCodes(const RateLaw& law, double wanted_hz, int channels) {
  wanted_hz = std::min(wanted_hz, kHighestRateHz);
  AdcRateCodes best;
  double best_error_hz = std::numeric_limits<double>::infinity();
  const auto consider = [&](AdcRateCodes codes) {
    const auto rate_hz = AdcRateHz(law, codes, channels);
    if (!rate_hz || std::abs(*rate_hz - wanted_hz) >= best_error_hz) return;
    best = codes;
    best_error_hz = std::abs(*rate_hz - wanted_hz);
  };
  if (law.rule == RateRule::kDivider) return {law.mode, NearestDivider(law.clock_hz, wanted_hz)};
  if (law.rule == RateRule::kSensorDividers) {
    for (const std::uint32_t divider : kNervaDividers) consider({law.mode, divider});
  } else if (HasMossaRates(law.type)) {
    for (std::uint32_t entry = 0; entry < std::size(kMossaRatesHz); ++entry) consider({law.mode, entry});
  } else {
    for (std::uint8_t mode = 0; mode <= kLastMode; ++mode) {
      consider({mode, NearestDivider(UndividedRateHz(law, mode, channels), wanted_hz)});
    }
  }
  return best;
}

void SetNearestAdcCodes(int type, double wanted_hz, DeviceInfoBlock& block) {
  const RateLaw law(type, block);
  const int channels = block.adc_channel_count;
  const AdcRateCodes codes = NearestAdcCodes(law, wanted_hz, channels);
  if (AdcRateHz(law, codes, channels) == AdcRateHz(law, {block.adc_mode, block.adc_rate_code}, channels)) return;
  block.adc_mode = codes.mode;
  block.adc_rate_code = codes.divider;
}

std::uint32_t NearestDacDivider(double wanted_hz, double clock_hz) {
  return NearestDivider(clock_hz, wanted_hz);
}

std::vector<double> AdcRateList(const RateLaw& law, int channels) {
  std::vector<double> rates_hz;
  for (const double usual_hz : kUsualAdcRatesHz) {
    AddIfNew(AdcRateHz(law, NearestAdcCodes(law, usual_hz, channels), channels), rates_hz);
  }
  return rates_hz;
}

std::vector<double> DacRateList(const DeviceInfoBlock& block) {
  std::vector<double> rates_hz;
  if (block.dac_usual_rate_hz > kUsualDacRatesHz[0]) rates_hz.push_back(+block.dac_usual_rate_hz);
  for (const double usual_hz : kUsualDacRatesHz) {
    AddIfNew(DacRateHz(NearestDacDivider(usual_hz, block.dac_clock_hz), block.dac_clock_hz), rates_hz);
  }
  return rates_hz;
}

}  // namespace qelora::qxadc
