#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>

#include "server/dataport/dataport.h"

namespace qelora::dataport {

/// How many steps a reader that the ring has overtaken at `end` passes over, besides the one that it has lost. That is
/// halfway to the newest sample: right at the ring's oldest end the next read would be overtaken too.
constexpr std::int64_t StepsToMiddle(std::int64_t end, std::int64_t newest, std::int64_t step) {
  return std::max<std::int64_t>(newest - end, 0) / step / 2;
}

/// One channel as a reader follows it through whatever happens beside it: the list shifts before any event tells of it,
/// a publisher takes its channel's time back for a moment, the ring overtakes a reader that is held up. Cursors are
/// cheap, and may be copied.
class ChannelCursor {
 public:
  ChannelCursor() = default;
  /// On the channel that stands at `index` now.
  ChannelCursor(CDataportCtrl& port, int index) : port_(&port), index_(index), ref_(port.Ref(index)) {}
  /// On a channel that stood there when it was chosen.
  ChannelCursor(CDataportCtrl& port, int index, ChannelRef chosen) : port_(&port), index_(index), ref_(chosen) {}

  /// On a channel that need not be listed yet.
  ChannelCursor(CDataportCtrl& port, const ChannelRef& ref) : port_(&port), ref_(ref) {}

  int index() const { return index_; }
  /// Empty when there was no channel at the index; the cursor then stays on that place.
  const std::optional<ChannelRef>& ref() const { return ref_; }
  float RateHz() const { return port_->Frequency(index_); }

  /// Whether the index still names the channel.
  bool IsInPlace() const {
    const std::optional<ChannelRef> found = port_->Ref(index_);
    return !ref_ || (found && found->number == ref_->number);
  }
  /// Moves the index after the channel, or to one that was listed since under its identity, such as that of a program
  /// started again. False while there is neither.
  bool Follow() {
    if (!ref_) return true;
    if (const std::optional<ChannelRef> found = port_->Ref(index_); found && found->number == ref_->number) {
      ref_ = found;  // Whatever is listed by now is a twin, and takes no channel's place.
      return true;
    }
    const auto moved = port_->ReadList([this] {
      const std::optional<int> index = port_->Locate(*ref_);
      return index ? std::optional(ChannelCursor(*port_, *index)) : std::nullopt;
    });
    if (moved) *this = *moved;
    return moved.has_value();
  }
  /// The same for a reader whose samples already bear this channel's name: it never moves to another.
  bool FollowItself() {
    ChannelCursor moved = *this;
    if (!moved.Follow() || moved.ref_ != ref_) return false;
    *this = moved;
    return true;
  }

  /// Whether the channel has got to this sample boundary.
  bool HasReached(std::int64_t end) const { return port_->CurrentSample(index_) >= end && IsInPlace(); }

  /// `GetSamples`. With `kNotWrittenYet` the block is not lost: ask again later.
  int Read(int decade, std::int64_t end, std::span<float> samples) const {
    return Checked(port_->GetSamples(index_, decade, end, samples));
  }
  /// For any other way to read from the index: the result, unless the list has changed under it.
  int Checked(int result) const { return IsInPlace() ? result : int{ReadCode::kNotWrittenYet}; }

 private:
  CDataportCtrl* port_ = nullptr;
  int index_ = -1;
  std::optional<ChannelRef> ref_;
};

}  // namespace qelora::dataport
