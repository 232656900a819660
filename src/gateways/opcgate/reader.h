#pragma once

#include <array>
#include <map>
#include <optional>

#include "formats/modbus.h"
#include "platform/clock.h"

namespace qelora::opcgate {

/// Reads a slave's registers and bits over a line on which replies may come late or twice. A reply does not say what it
/// is about, so it counts only when no other can come: each request before it has been answered or given up long ago,
/// or its length is like no other's.
class Reader {
 public:
  using Duration = platform::Clock::Duration;

  class Line {
   public:
    virtual ~Line() = default;
    /// Sends a request, and gives it its status if a reply comes in time.
    virtual void Exchange(formats::ModbusTransfer& transfer, Duration patience) = 0;
    /// Whether one more reply has come since then, or comes in time.
    virtual bool HearsMore(Duration patience) = 0;
  };

  Reader(Line& line, const platform::Clock& clock) : line_(line), clock_(clock) {}

  /// The transfer has no reply unless it is certain.
  void Read(formats::ModbusTransfer& transfer);

 private:
  using Time = platform::Clock::SteadyTime;

  /// Reads what follows, too, so that the reply has a length of its own. The transfer stays pending where the slave
  /// refuses or ignores that.
  void ReadLonger(formats::ModbusTransfer& transfer);
  /// Reads nothing longer for a while if the slave has ignored that, but answers others.
  void StopIgnoredReads();
  /// A number of registers that no reply has which may still come.
  int FreeLength();

  void Exchange(formats::ModbusTransfer& transfer);
  bool HearsMore(Duration patience);
  /// Until nothing older can come. Whether anything has.
  bool HearOut();
  /// Of replies on this line, by what has come in the last minute.
  Duration Lateness() const;
  void NoteUnaskedReply();
  void NoteLateReply(Time asked);

  Line& line_;
  const platform::Clock& clock_;
  std::optional<Time> unanswered_since_;  ///< Replies to requests since then may still come.
  Time late_until_;                       ///< Until then, replies may be late.
  Duration latest_reply_ = {};            ///< How long one has taken, while that lasts.
  Time copies_until_;                     ///< Until then, replies may come twice.
  Duration quickest_reply_ = {};          ///< Lately.
  Time next_check_;

  std::array<Time, 32> length_uses_ = {};
  int ignored_longer_reads_ = 0;  ///< In a row.
  /// For registers that have had such a reply: how many more in a row may be ignored.
  std::map<std::pair<formats::ModbusFunction, int>, int> longer_reads_;
  Time next_longer_read_;
};

}  // namespace qelora::opcgate
