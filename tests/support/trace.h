#pragma once

#include <QString>
#include <array>
#include <cstdint>
#include <vector>

#include "support/rig.h"

namespace qelora::test {

/// Seconds of CLOCK_MONOTONIC, the clock of a trace.
double TraceClock();

/// From one start of acquisition to the next.
struct TraceRun {
  std::int64_t in = 0;  ///< Its first frame in each file.
  std::int64_t out = 0;
  double rate_hz = 0;
  double dac_rate_hz = 0;
  double clock_s = 0;
};

struct PortChange {
  double clock_s = 0;
  std::uint32_t lines = 0;
  std::array<double, 3> pwm{};
};

/// A stretch of one input or output.
struct TracedSignal {
  double ClockOf(std::int64_t sample) const { return clock_s + static_cast<double>(sample) / rate_hz; }
  double EndClock() const { return ClockOf(std::ssize(volts)); }
  /// The largest magnitude; 0 when empty.
  float Peak() const;

  double clock_s = 0;  ///< Of the first sample.
  double rate_hz = 0;
  std::vector<float> volts = {};
};

/// Reads the true voltages of a simulated module, also while they are written. Every call reads the files anew.
///
///   const test::RigModule shaker = test::StandardShaker();
///   const test::Rig rig(shaker);
///   const test::Trace trace(shaker);
///   ...
///   const double killed_s = test::TraceClock();
///   EXPECT_EQ(trace.OutputBetween(0, killed_s + 0.2, killed_s + 1).Peak(), 0);
class Trace {
 public:
  static constexpr int kLastRun = -1;

  /// The module must have a `trace`.
  explicit Trace(const RigModule& module);

  std::vector<TraceRun> Runs() const;
  std::vector<PortChange> PortChanges() const;

  /// All that is written of a run. Sample n of an input is sample n since that start of acquisition. Throws when there
  /// is no such run.
  TracedSignal Input(int input, int run = kLastRun) const { return Read(inputs_, input, run); }
  TracedSignal Output(int output, int run = kLastRun) const { return Read(outputs_, output, run); }

  /// Between two moments of `TraceClock`, over all runs, with 0 V while acquisition stood. They run the event loop
  /// until the trace has reached `to_s`, so acquisition must run then or later; they throw when it never does, or when
  /// the rate changes in between.
  TracedSignal InputBetween(int input, double from_s, double to_s) const {
    return Between(inputs_, input, from_s, to_s);
  }
  TracedSignal OutputBetween(int output, double from_s, double to_s) const {
    return Between(outputs_, output, from_s, to_s);
  }

 private:
  /// One of the two files of frames.
  struct Side {
    QString path;
    int width;
    std::int64_t TraceRun::*first_frame;
    double TraceRun::*rate_hz;

    std::int64_t Frames() const;
    std::vector<float> Column(int column, std::int64_t first, std::int64_t end) const;
  };

  /// A run's frames in one file.
  struct Extent {
    std::int64_t first;
    std::int64_t end;
    double clock_s;
    double rate_hz;

    double EndClock() const { return clock_s + static_cast<double>(end - first) / rate_hz; }
  };

  std::vector<Extent> Extents(const Side& side) const;
  TracedSignal Read(const Side& side, int column, int run) const;
  TracedSignal Between(const Side& side, int column, double from_s, double to_s) const;

  QString path_;
  Side inputs_;
  Side outputs_;
};

}  // namespace qelora::test
