#include "generators/common/shocks/engine/series_results.h"

#include "dsp/arithmetic.h"

namespace qelora::shaker {

void ShockRecords::Add(const std::vector<float>& record, bool is_counted) {
  if (record.empty()) return;
  last = record;
  if (!is_counted) return;
  average.resize(record.size());
  const float share = 1.0f / static_cast<float>(++count);
  dsp::Accumulate(average, 1 - share, record, share);
}

void SeriesResults::Add(const SeriesProgress& progress) {
  status = progress.status;
  // Preliminary pulses that follow a pause are none of the test's, whose last shock stays to be reported.
  if (!progress.shock || (status.stage == Stage::kPreliminary && status.shocks_done > 0)) return;
  const HeardShock& shock = *progress.shock;
  if (shock.is_counted) table.push_back(shock.row);
  control.Add(shock.record, shock.is_counted);
  sensors.resize(shock.sensors.size());
  for (std::size_t row = 0; row < sensors.size(); ++row) sensors[row].Add(shock.sensors[row], shock.is_counted);
}

const ShockRecords& SeriesResults::Sensor(std::size_t row) const {
  static const ShockRecords none;
  return row < sensors.size() ? sensors[row] : none;
}

}  // namespace qelora::shaker
