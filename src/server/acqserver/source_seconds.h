#pragma once

#include <cstdint>
#include <optional>

namespace qelora::acqserver {

/// How much a source of time has gained on the steady clock. The source tells whole seconds alone, but each answer
/// bounds the moment at which a second turned. All moments are by `UptimeSeconds`.
class SourceSeconds {
 public:
  /// When the next answer tells most: just as the second is expected to turn.
  double NextQuestion(double now_s) const;

  /// The source named this second at some moment between the two. Only the last byte counts.
  void Note(double asked_s, double answered_s, std::uint8_t second);

  /// Since the first seconds, which pass until the turn is known to some milliseconds.
  double Gained() const { return gained_s_; }
  /// By how much it has been set since the first answer. In the seconds after that this is half a second off.
  double Set() const { return set_s_; }

 private:
  struct Bounds {
    double least_s;
    double most_s;

    double Middle() const { return (least_s + most_s) / 2; }
  };

  /// By how much the source is ahead of the steady clock.
  std::optional<Bounds> ahead_;
  double known_at_s_ = 0;
  int answers_ = 0;
  double estimate_s_ = 0;
  double gained_s_ = 0;
  double set_s_ = 0;
  bool was_set_ = false;
};

}  // namespace qelora::acqserver
