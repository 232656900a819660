#pragma once

#include <chrono>

#include "qxadc/device_info.h"

/// When a module's ADC began, for those who put several modules in line.
namespace qelora::qxadc {

/// Two moments of the steady clock between which it began.
struct StartSpan {
  std::chrono::steady_clock::time_point from;
  std::chrono::steady_clock::time_point to;
};

/// Does what `AdcStart` does. The span is as long as the host took to tell the module: the way to the host and back
/// does not count. An ADC that ran already leaves it alone.
int AdcStartWithin(int type, int dsp, StartSpan* span);

/// By the ADC's position, soon after its start. What it has sampled may arrive late, and never early.
double SecondsSampled(const DeviceInfoBlock& block);

}  // namespace qelora::qxadc
