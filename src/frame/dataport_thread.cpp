#include "frame/dataport_thread.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qelora::frame {

double FirstBlockEnd(StartRule rule, double now_s, double step_s) {
  now_s = std::max(now_s, 0.0);
  switch (rule) {
    case StartRule::kTenth:
      return std::round(now_s * 10) / 10 + step_s;
    case StartRule::kSecond:
      return std::round(now_s) + step_s;
    case StartRule::kTenSeconds:
      return std::round(now_s / 10) * 10 + step_s;
    case StartRule::kNextSecond:
      return std::ceil(now_s) + step_s;
    case StartRule::kPastSecond:
      return std::floor(now_s);
    case StartRule::kNow:
      break;
  }
  return now_s;
}

void CCustomThreadDataport::CountIn(const ChannelList& channels) {
  listed_.clear();
  for (int index = 0; index < channels.Count(); ++index) {
    listed_.push_back({channels[index].Ref(), channels[index].rate_hz});
  }
}

dataport::ChannelCursor CCustomThreadDataport::CursorOn(int channel) const {
  if (listed_.empty()) return {port_, channel};
  if (channel < 0 || channel >= CountListed()) return {port_, -1};
  dataport::ChannelCursor cursor(port_, channel, listed_[channel].ref);
  cursor.Follow();
  return cursor;
}

float CCustomThreadDataport::RateOf(const dataport::ChannelCursor& cursor) const {
  if (cursor.IsInPlace()) return cursor.RateHz();
  const auto known = std::ranges::find(listed_, *cursor.ref(), &Listed::ref);
  return known != listed_.end() ? known->rate_hz : cursor.RateHz();
}

void CCustomThreadDataport::BeginPass() {
  const std::uint32_t time_zeros = port_.FollowTimeZeros();
  const bool has_moved = std::exchange(time_zeros_, time_zeros) != time_zeros;
  // The end of a record moves it too, but until its event comes the window still takes all for the record's.
  if (has_moved && port_.IsFileGPS() == 0) BeginAnew();
}

void CCustomThreadDataport::BeginAnew() {
  SetTime(std::floor(std::max(port_.CurrentTime(0), 0.0)));
}

bool CCustomThreadDataport::MarkInUse(int channel) {
  if (port_.NumFileUsed(channel) != dataport::UseCode::kServerLost) return true;
  server_lost_.Ring();
  return false;
}

CCustomThreadDataport::Next CCustomThreadDataport::WaitUntil(Clock::time_point earliest) {
  // A record goes on as soon as its readers are ready.
  if (port_.IsFileGPS() == 0) SleepUntil(earliest);
  return Next::kAfterPollInterval;
}

void CCustomThreadDataport::NoteLoss(bool is_lost) {
  constexpr int kNoReach = 5;  // A reader that was only held up loses one or two.
  losses_in_a_row_ = is_lost ? losses_in_a_row_ + 1 : 0;
  if (losses_in_a_row_ == kNoReach) out_of_reach_.Ring();
}

}  // namespace qelora::frame
