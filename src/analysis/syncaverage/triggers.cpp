#include "analysis/syncaverage/triggers.h"

namespace qelora::syncaverage {

std::optional<std::size_t> Triggers::Newest() const {
  // Read backwards, a rising edge falls, and it does so on its trigger.
  const bool rising = edge_ == dsp::Edge::kRising;
  dsp::Comparator comparator(band_, !rising);
  for (std::size_t i = reference_.size(); i-- > 0;) {
    if (comparator.Take(reference_[i]) == (rising ? dsp::Edge::kFalling : dsp::Edge::kRising)) return i;
  }
  return std::nullopt;
}

int Triggers::CountPeriods(std::optional<std::size_t> from, std::size_t to) const {
  // Each period begins with an edge. That of a trigger before the block is counted unseen.
  const bool high_after_edge = edge_ == dsp::Edge::kRising;
  dsp::Comparator comparator(band_, from ? !high_after_edge : high_after_edge);
  int periods = from ? 0 : 1;
  for (std::size_t i = from.value_or(0); i <= to; ++i) periods += comparator.Take(reference_[i]) == edge_;
  return periods;
}

}  // namespace qelora::syncaverage
