#pragma once

#include <QStringList>
#include <cstdint>

namespace qelora::drill {

/// What the recorded ramps show. Gaps are counted in every ramp that has them.
struct RampFindings {
  int records = 0;
  std::int64_t samples = 0;
  std::int64_t tone_samples = 0;
  int pauses = 0;  ///< The modules started anew, as the server has journalled.
  int losses = 0;  ///< `writer` or the USB's driver came too late, as it has journalled.
  QStringList faults;
};

/// Checks every sample of the ramps in the current home's records against the journal, and the first input of each
/// module for breaks that a ramp cannot show. What is judged is deleted, or a long drill would fill the disk.
class RecordJudge {
 public:
  /// Leaves the last records alone, which `writer` may not have finished.
  void JudgeFinished() { Judge(kUnfinishedRecords); }
  /// When `writer` has ended.
  void Finish() { Judge(0); }
  const RampFindings& Findings() const { return findings_; }

 private:
  static constexpr int kUnfinishedRecords = 2;

  void Judge(int records_left);

  RampFindings findings_;
};

}  // namespace qelora::drill
