#include "analysis/common/waiting_title.h"

#include <algorithm>
#include <cmath>

#include "dsp/statistics.h"

namespace qelora::analysis {

void WaitingTitle::Set(const QString& title) {
  title_ = title;
  Show(shown_s_);
}

void WaitingTitle::Expect(double seconds) {
  constexpr double kWorthTelling = 2;
  const int whole = seconds >= kWorthTelling ? static_cast<int>(std::ceil(seconds)) : 0;
  if (expected_s_.exchange(whole) != whole) waits_.Post(whole);
}

void WaitingTitle::Show(int seconds) {
  shown_s_ = seconds;
  window_.setWindowTitle(seconds > 0 ? title_ + QString(" : ожидание данных, %1 с").arg(seconds) : title_);
}

double SecondsToWholeBlock(const frame::Block& block) {
  if (block.result != dataport::ReadCode::kHasNan) return 0;
  std::size_t held = 0;
  for (const std::vector<float>& samples : block.samples) {
    held = std::max(held, samples.size() - dsp::AfterLastGap(samples).size());
  }
  return static_cast<double>(held) / block.shape.rate_hz;
}

}  // namespace qelora::analysis
