#include "qxadc/device_type.h"

namespace qelora::qxadc {
namespace {

constexpr double kAnalyserGains[] = {1, 10, 100};
constexpr double kSensorGains[] = {1, 10, 100, 1000};
constexpr double kConverterGains[] = {1, 2, 4, 8};

int KaldaLatencyFrames(double adc_rate_hz, double dac_rate_hz) {
  if (adc_rate_hz == 25'000) {
    if (dac_rate_hz == 50'000) return 548;
    if (dac_rate_hz == 100'000) return 331;
    if (dac_rate_hz == 200'000) return 640;
  }
  return 533;
}

}  // namespace

TypeTraits TraitsOf(int type) {
  switch (type) {
    case 0 ... 3:
    case 8 ... 9:
    case kTypeKalda:
    case kTypeLirra:
      return {.gains = kAnalyserGains, .has_icp = true, .digital_lines = 8};
    case 4 ... 7:
    case kTypeOltra ... 11:
    case kTypePavla:
    case kTypeQuenta:
      return {.gains = kConverterGains, .has_pwm = true, .digital_lines = 14};
    case kTypeNerva:
      return {.gains = kSensorGains, .has_icp = true};
    default:
      return {.gains = kConverterGains};
  }
}

int DacLatencyFrames(int type, double adc_rate_hz, double dac_rate_hz) {
  switch (type) {
    case 0:
      return 26;
    case 3:
      return 1561;
    case kTypeOffsetBinary:
      return 9;
    case 6:
      return 29;
    case kTypeKalda:
      return KaldaLatencyFrames(adc_rate_hz, dac_rate_hz);
    default:
      return 0;
  }
}

}  // namespace qelora::qxadc
