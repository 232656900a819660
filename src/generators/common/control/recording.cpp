#include "generators/common/control/recording.h"

#include "platform/ole_date.h"

namespace qelora::shaker {

void Recording::Add(const RecordedSecond& second) {
  if (Count() == kMostPoints) return;
  if (Count() == 0) levels_g_.resize(second.levels_g.size());
  time_s_.push_back(second.time_s);
  dates_.push_back(platform::ToOleDate(second.date));
  frequency_hz_.push_back(second.frequency_hz);
  for (std::size_t row = 0; row < levels_g_.size(); ++row) levels_g_[row].push_back(second.levels_g.at(row));
}

void Recording::DropLast() {
  if (Count() == 0) return;
  time_s_.pop_back();
  dates_.pop_back();
  frequency_hz_.pop_back();
  for (std::vector<float>& levels : levels_g_) levels.pop_back();
}

std::span<const float> Recording::Level(std::size_t row) const {
  return row < levels_g_.size() ? levels_g_[row] : std::span<const float>();
}

}  // namespace qelora::shaker
