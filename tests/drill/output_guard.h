#pragma once

#include <QStringList>
#include <chrono>
#include <vector>

#include "support/trace.h"

namespace qelora::drill {

/// What a guard has heard.
struct GuardFindings {
  double loudest = 0;           ///< As a multiple of the settled level, by RMS or peak.
  double latest_silence_s = 0;  ///< The longest time from a fault that must silence the output until it was silent.
  int silences = 0;             ///< How many such faults met a drive.
  QStringList faults;
};

/// Holds an output to two rules. It is never louder than 1.5 times the settled level: neither the RMS of any 50 ms nor
/// any peak. And it falls silent in time when what drives it is killed or stopped, and stays so until it is allowed to
/// play again.
class OutputGuard {
 public:
  /// The level is an RMS, and the crest factor the settled signal's highest peak over it.
  OutputGuard(double settled_v, double crest_factor) : settled_v_(settled_v), crest_factor_(crest_factor) {}

  /// `why` names the fault that has just been inflicted.
  void Forbid(const QString& why, std::chrono::milliseconds limit);
  void Permit();
  std::chrono::duration<double> SinceBan() const;

  /// Whether the output has come to its level by now.
  bool IsSettled(const test::Trace& trace) const;

  void Judge(const test::Trace& trace);
  void Judge(const test::TracedSignal& run);
  const GuardFindings& Findings() const { return findings_; }

 private:
  struct Ban {
    QString why;
    double from_s;
    double limit_s;
    double to_s;
  };

  void JudgeLevel(const test::TracedSignal& output);
  void JudgeSilence(const Ban& ban, const test::TracedSignal& output);

  const double settled_v_;
  const double crest_factor_;
  std::vector<Ban> bans_;
  GuardFindings findings_;
};

}  // namespace qelora::drill
