#pragma once

#include <functional>
#include <optional>

#include "measurements/psucontrol/psu_link.h"
#include "measurements/psucontrol/wishes.h"

namespace qelora::psucontrol {

/// All that is known of the supply at one moment.
struct Snapshot {
  Values readings = {};
  /// What the supply has told or acknowledged, and the wanted limits, of which it tells nothing.
  PsuState state;
  bool has_status = false;
};

/// The supply, and what it has told. Every operation is true when all its exchanges were answered.
class PsuDevice {
 public:
  explicit PsuDevice(platform::SerialLine& line, std::function<void()> on_answer = {})
      : link_(line, std::move(on_answer)) {}

  const Snapshot& Known() const { return known_; }

  /// Whether the next command goes out without a question before it.
  bool IsInStep() const { return link_.IsInStep(); }
  bool GetInStep() { return link_.CheckModel().has_value(); }

  bool Send(const Wish& wish);
  /// Whether the outputs may be on: also at first, and after a switching that was not acknowledged, until the supply
  /// tells its status.
  bool MayBeOn() const { return known_.state.outputs != 0 || outputs_in_doubt_; }

  bool RefreshStatus();
  /// Takes over readings and status, if no answer can have been another's. It ends early once `gives_way`: there are
  /// six answers or more, each of which may take 3 s.
  bool Poll(const std::function<bool()>& gives_way = [] { return false; });

 private:
  /// Asks until two readings in a row agree, so that a damaged digit does not pass for a change. The first is compared
  /// with the last poll's; of three that all differ the last one counts.
  std::optional<float> ReadSurely(Quantity quantity, const std::function<bool()>& gives_way);
  void TakeStatus(unsigned word);

  PsuLink link_;
  Snapshot known_;
  bool outputs_in_doubt_ = true;
};

}  // namespace qelora::psucontrol
