#pragma once

#include <cstdint>
#include <map>

namespace qelora::stripchart {

/// Tells by how much the clocks are ahead of the server's by which its channels count their times. Another computer's
/// may be hours off, and what a program publishes may have yet to follow when the server's time has been set back.
class ChannelClocks {
 public:
  /// For each look at a channel, by its number: the time of its newest sample, and the server's own.
  void Follow(std::int32_t channel, double newest_s, double server_s);
  double AheadOf(std::int32_t channel) const;
  /// How far it has fallen behind that by running slow, as a module's does by seconds a day.
  double LossOf(std::int32_t channel) const;

 private:
  struct Clock {
    double ahead_s = 0;
    double strayed_s = 0;  ///< How far it has got from that since.
    double newest_s = 0;   ///< This and the next at the last look.
    double server_s = 0;
    double late_lead_s = 0;  ///< By how much the channel has been ahead all the time since `late_since_s`.
    double late_since_s = 0;
  };

  std::map<std::int32_t, Clock> clocks_;
};

}  // namespace qelora::stripchart
