#include "registration/autolog/conversion/time_axis.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace qelora::autolog {
namespace {

using std::chrono::nanoseconds;
using std::chrono::seconds;
using namespace std::chrono_literals;

/// Codes name whole seconds, so a false one is off by one at least. The recorder's clock drifts far less than this
/// from one code to the next.
constexpr nanoseconds kAgreement = 500ms;
/// Recorders have no earlier dates: the source of such a code does not know the time yet.
constexpr std::chrono::sys_days kFirstDate = std::chrono::January / 1 / 1980;

nanoseconds Duration(std::int64_t frames, double rate_hz) {
  return nanoseconds(std::llround(static_cast<double>(frames) / rate_hz * 1e9));
}

struct Opinion {
  Moment start;
  std::int64_t frame;
};

}  // namespace

std::optional<TimeAxis> TimeAxis::ByCodes(std::span<const TimeCode> codes, double rate_hz,
                                          std::optional<Moment> expected_start) {
  std::vector<Opinion> opinions;
  if (expected_start) opinions.push_back({*expected_start, 0});
  for (const auto& [frame, time_s] : codes) {
    const Moment time{seconds(time_s)};
    if (time >= kFirstDate) opinions.push_back({time - Duration(frame, rate_hz), frame});
  }
  std::ranges::sort(opinions, {}, &Opinion::start);
  std::span<Opinion> majority;
  for (auto begin = opinions.begin(); begin != opinions.end();) {
    const auto is_apart = [](const Opinion& a, const Opinion& b) { return b.start - a.start > kAgreement; };
    const auto last = std::adjacent_find(begin, opinions.end(), is_apart);
    const auto end = last == opinions.end() ? last : last + 1;
    if (end - begin > std::ssize(majority)) majority = std::span(begin, end);
    begin = end;
  }
  if (majority.size() * 2 <= opinions.size()) return std::nullopt;

  // The later codes also show how far the clock has drifted since the start.
  constexpr std::size_t kFirstCodes = 9;
  std::ranges::sort(majority, {}, &Opinion::frame);
  const auto first = majority.first(std::min(majority.size(), kFirstCodes));
  std::ranges::nth_element(first, first.begin() + first.size() / 2, {}, &Opinion::start);
  return TimeAxis(first[first.size() / 2].start, rate_hz);
}

Moment TimeAxis::At(std::int64_t frame) const {
  return start_ + Duration(frame, rate_hz_);
}

std::int64_t TimeAxis::LastSecondBy(std::int64_t frame) const {
  const Moment second = std::chrono::floor<seconds>(At(frame) + Duration(1, 2 * rate_hz_));
  const double since_start_s = std::chrono::duration<double>(second - start_).count();
  return std::min<std::int64_t>(std::llround(since_start_s * rate_hz_), frame);
}

}  // namespace qelora::autolog
