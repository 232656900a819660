#include "server/acqserver/source_seconds.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qelora::acqserver {
namespace {

/// Each answer halves what is unknown of a second, down to the time that an answer takes.
constexpr int kFirstAnswers = 12;
constexpr double kPeriodS = 10;
/// Of the two clocks together.
constexpr double kLargestDrift = 200e-6;

}  // namespace

double SourceSeconds::NextQuestion(double now_s) const {
  constexpr double kLeastPauseS = 0.1;
  const double earliest_s = now_s + (answers_ < kFirstAnswers ? kLeastPauseS : kPeriodS);
  if (!ahead_) return earliest_s;
  return std::ceil(earliest_s + ahead_->Middle()) - ahead_->Middle();
}

void SourceSeconds::Note(double asked_s, double answered_s, std::uint8_t second) {
  double full_second = second;
  if (ahead_) {
    const double drift_s = (answered_s - known_at_s_) * kLargestDrift;
    ahead_ = {ahead_->least_s - drift_s, ahead_->most_s + drift_s};
    const auto expected = std::llround(answered_s + ahead_->Middle());
    full_second = static_cast<double>(expected + static_cast<std::int8_t>(second - expected));
  }
  known_at_s_ = answered_s;
  const Bounds news{full_second - answered_s, full_second + 1 - asked_s};
  const Bounds before = ahead_.value_or(news);
  ahead_ = {std::max(before.least_s, news.least_s), std::min(before.most_s, news.most_s)};
  if (ahead_->least_s > ahead_->most_s) {
    // It has been set. That says nothing of the drift.
    ahead_ = news;
    answers_ = 0;
    was_set_ = true;
  }
  if (++answers_ <= kFirstAnswers) {
    const double earlier_s = std::exchange(estimate_s_, ahead_->Middle());
    if (was_set_) set_s_ += estimate_s_ - earlier_s;
    return;
  }
  const double nearest_s = std::clamp(estimate_s_, ahead_->least_s, ahead_->most_s);
  gained_s_ += nearest_s - std::exchange(estimate_s_, nearest_s);
}

}  // namespace qelora::acqserver
