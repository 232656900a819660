#pragma once

#include <benchmark/benchmark.h>

#include <functional>

namespace qelora::bench {

/// A promise about speed or memory. It holds when `measure` returns at most `bound`, and is missed when `measure`
/// throws. It runs in a home of its own, with an offscreen application. Define one at namespace scope:
///
///   const bench::SpeedTarget kDecimation("dsp: decimation by 10 / memcpy", 15, [] {
///     return bench::Ratio([&] { ... }, [&] { ... });
///   });
class SpeedTarget {
 public:
  SpeedTarget(const char* name, double bound, std::function<double()> measure);
};

/// Seconds that one call takes: the best of several rounds, so that other load on the machine does not count.
double Seconds(const std::function<void()>& work);

/// Time of `work` over the time of `baseline`, measured in alternating rounds.
double Ratio(const std::function<void()>& work, const std::function<void()>& baseline);

}  // namespace qelora::bench
