#pragma once

#include "support/desktop.h"
#include "support/remote/remote_window.h"
#include "support/trace.h"

namespace qelora::test {

/// The standard shaker for real programs in real time: its rig, its trace and a display. Programs start as on the
/// example rig, with the shipped limits and their first example. A second module has an output for others to take.
class ShakerScenario {
 public:
  explicit ShakerScenario(const RigModule& shaker = StandardShaker());
  ~ShakerScenario();

  const Desktop& desktop() const { return desktop_; }
  const Trace& trace() const { return trace_; }
  /// Acts in mid-run; 0 is for sensors that have come off.
  void SetGain(double g_per_volt) const;
  /// Beside the two; it is unplugged by an empty list.
  void PlugIn(const std::vector<RigModule>& others) const;

  /// The largest acceleration of the table in g, and of the drive in mV, between two moments of `TraceClock`. They wait
  /// until the trace has come so far.
  double TablePeak(double from_s, double to_s) const;
  double DrivePeak(double from_s, double to_s) const;

 private:
  Desktop desktop_;
  RigModule shaker_;
  Rig rig_;
  Trace trace_;
};

}  // namespace qelora::test
