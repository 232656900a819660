#pragma once

#include <QByteArray>
#include <deque>
#include <map>

#include "formats/modbus.h"
#include "platform/clock.h"

namespace qelora::opcgate {

/// Reads a slave's registers and bits, one request at a time. A reply does not say what it is about, so after one that
/// is missing, or that nobody has asked for, the next one is only a test: it may be late, and once the line is silent
/// the request is repeated.
class Reader {
 public:
  using Duration = platform::Clock::Duration;

  class Line {
   public:
    virtual ~Line() = default;
    virtual void Send(const QByteArray& request) = 0;
    /// All that has come since the last call. When that is nothing, it waits for the first bytes.
    virtual QByteArray Hear(Duration patience) = 0;
    /// The slave has not answered for so long that it may be gone, though a reply is still awaited.
    virtual void ShowSilence() {}
  };

  Reader(Line& line, const platform::Clock& clock) : line_(line), clock_(clock) {}

  /// The transfer stays pending while the slave need not be asked for it again.
  void Read(formats::ModbusTransfer& transfer);
  /// The pause after all have been read once.
  void Rest();

  /// Requests in a row, tests included, to which no reply has come.
  int Unanswered() const { return unanswered_; }

 private:
  using Time = platform::Clock::SteadyTime;

  static constexpr int kRequestsToLoseSlave = 3;

  struct Reply {
    Time time;
    Duration delay;
  };
  struct IgnoredRequest {
    int times = 0;  ///< In a row, while the slave answered others.
    Time last;
    Time next;
  };

  /// Whether the next reply will be the next request's. After a disturbance it sends the test.
  bool IsInStep(formats::ModbusTransfer test);
  /// False while replies keep coming.
  bool AwaitSilence(Duration least);
  /// Whether the slave has answered.
  bool Exchange(formats::ModbusTransfer& transfer);
  /// Whether a reply comes in time, whatever it is about.
  bool HearsReply(Duration patience);
  template <typename HoldsReply>
  bool Hear(Duration patience, HoldsReply holds_reply);
  /// Of the last minute.
  Duration SlowestReply() const;

  Line& line_;
  const platform::Clock& clock_;
  int slave_ = 0;  ///< Its address.
  Time asked_;
  Time answered_;
  int unanswered_ = kRequestsToLoseSlave;
  bool is_disturbed_ = false;          ///< Replies to earlier requests may still come.
  int tests_ = 0;                      ///< Answered ones, since the last reply that counted.
  std::deque<Reply> slowest_replies_;  ///< Each is slower than all that came after it.
  Duration slowest_in_pass_ = {};
  std::map<std::pair<formats::ModbusFunction, int>, IgnoredRequest> ignored_;
  Time next_retry_;  ///< Of the last one of them.
};

}  // namespace qelora::opcgate
