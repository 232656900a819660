#include "automation/Regulator/dac_schedule.h"

#include <algorithm>
#include <cmath>

#include "automation/Regulator/settings.h"
#include "server/dataport/dataport.h"

namespace qelora::regulator {

DacSchedule::Block DacSchedule::Place(double time_s, double output_s, float rate_hz) {
  constexpr double kGivenUpPerStepS = 0.01;
  // A refused block may also mean that the output's clock was set back, and what was needed before says nothing then.
  const double remembered_s = late_steps_ == 0 ? needed_s_ - kGivenUpPerStepS : 0;
  needed_s_ = std::max(output_s - time_s + kStepS + kLeastLeadS, remembered_s);
  lead_s_ = std::min(lead_s_, std::max(kFirstLeadS, needed_s_));
  behind_s_ = output_s - time_s - kStepS;

  const auto sample_at = [&](double ahead_s) { return dataport::SampleAtTime(time_s + lead_s_ + ahead_s, rate_hz); };
  const std::int64_t end = sample_at(0);
  // While the lead shrinks, the blocks are a little shorter than a step.
  const std::int64_t first = std::clamp(end_, sample_at(-kStepS), end);
  end_ = end;
  return {first, end, sample_at(kHeldSteps * kStepS)};
}

void DacSchedule::NoteResult(bool was_refused) {
  constexpr double kLeadStepS = 0.1;
  late_steps_ = was_refused ? late_steps_ + 1 : 0;
  // By a quarter of what the next step is behind the output, in whole steps of the lead.
  if (late_steps_ > kHeldSteps) lead_s_ += std::max(std::trunc(behind_s_ / 4 / kLeadStepS), 1.0) * kLeadStepS;
}

}  // namespace qelora::regulator
