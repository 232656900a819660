#include "graphs/stripchart/history.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "graphs/stripchart/row_meter.h"

namespace qelora::stripchart {
namespace {

template <typename T>
void Unroll(const std::vector<T>& ring, int oldest, std::vector<T>& in_order) {
  in_order.resize(ring.size());
  std::ranges::rotate_copy(ring, ring.begin() + oldest, in_order.begin());
}

}  // namespace

bool History::Shape(const std::vector<RowKey>& rows, int length, double now, double step_days) {
  if (length != Length() || step_days != step_days_) {
    *this = {};
    step_days_ = step_days;
    dates_.resize(length);
    for (int position = 0; position < length; ++position) dates_[position] = now - (length - 1 - position) * step_days;
  }
  const std::vector<RowKey> keys_before = std::exchange(keys_, rows);
  if (keys_ == keys_before) return false;
  const std::vector<std::vector<float>> rows_before = std::exchange(rows_, {});
  bool has_new = false;
  for (const RowKey& key : keys_) {
    auto known = std::ranges::find(keys_before, key);
    if (known == keys_before.end()) {
      // A module that was plugged in again, or a program that was started again, has channels of later numbers.
      known = std::ranges::find_if(keys_before, [&](RowKey before) {
        const dataport::ChannelRef channel = std::exchange(before.channel, key.channel);
        return before == key && dataport::Locate(channel, 1, [&](int) { return key.channel; });
      });
    }
    const bool is_new = known == keys_before.end();
    rows_.push_back(is_new ? std::vector(length, kGap) : rows_before[known - keys_before.begin()]);
    has_new |= is_new;
  }
  return has_new;
}

void History::Clear() {
  for (std::vector<float>& row : rows_) std::ranges::fill(row, kGap);
  filled_ = 0;
}

void History::Append(const Point& point) {
  for (int row = 0; row < RowCount(); ++row) rows_[row][oldest_] = point.values[row];
  dates_[oldest_] = point.date;
  oldest_ = PlaceOf(1);
  filled_ = std::min(filled_ + 1, Length());
}

void History::PutBefore(std::span<const Point> points) {
  constexpr double kSecondInDays = 1 / 86'400.0;
  const int first = Length() - Filled();
  if (first >= Length()) return;
  // A point stands beside the next one if its date allows that: it has lost its fraction of a second, and the
  // computer's clock may have been put right by a little. A new recording begins with the running second, of which the
  // log may hold a part.
  constexpr double kLargestCorrectionS = 3;
  const double second = kSecondInDays / step_days_;
  std::int64_t steps_back = 0;
  for (auto point = points.rbegin(); point != points.rend(); ++point) {
    const double by_date = (Date(first) - point->date) / step_days_;
    const double missing = by_date - static_cast<double>(steps_back + 1);
    const bool is_next =
        by_date >= -second && missing <= second + 0.25 && missing >= -kLargestCorrectionS * second - 0.25;
    const std::int64_t steps = is_next ? steps_back + 1 : std::llround(std::min<double>(by_date, Length()));
    if (steps <= steps_back) continue;
    steps_back = steps;
    if (steps > first) return;
    const int place = PlaceOf(static_cast<int>(first - steps));
    dates_[place] = point->date;
    for (std::size_t row = 0; row < std::min(rows_.size(), point->values.size()); ++row) {
      rows_[row][place] = point->values[row];
    }
  }
}

void History::CopyRow(int row, std::vector<float>& values) const {
  Unroll(rows_[row], oldest_, values);
}

void History::CopyDates(std::vector<double>& dates) const {
  Unroll(dates_, oldest_, dates);
}

}  // namespace qelora::stripchart
