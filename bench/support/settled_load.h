#pragma once

#include <QElapsedTimer>
#include <stdexcept>

#include "support/process.h"

namespace qelora::bench {

/// Percent of a core that a program takes once it has settled.
inline double SettledLoad(const test::Process& program) {
  using namespace std::chrono_literals;
  test::RunEventsFor(3s);
  const double before_s = test::CpuSeconds(program.Id());
  QElapsedTimer clock;
  clock.start();
  test::RunEventsFor(6s);
  if (!program.IsRunning()) throw std::runtime_error("the program has ended");
  return 100 * (test::CpuSeconds(program.Id()) - before_s) / (clock.elapsed() / 1000.0);
}

}  // namespace qelora::bench
