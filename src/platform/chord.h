#pragma once

#include <cstdint>
#include <optional>

namespace qelora::platform {

/// Decides when a key and its modifiers count as pressed together, whichever of them came last. Who types quickly often
/// has the space bar still down when Ctrl goes down for the next shortcut; but a blow of the hand puts both down at
/// once, and who means both holds them.
class Chord {
 public:
  /// In ms, by any clock that runs on; it may begin anew.
  using Moment = std::uint32_t;

  /// To be called at each change, and at `due`. True when the chord acts.
  [[nodiscard]] bool Update(bool is_key_down, bool are_modifiers_down, Moment now);

  /// When it will act if all stay down.
  std::optional<Moment> due() const { return due_; }

 private:
  /// Whether the chord was due by then.
  bool TakeDue(Moment now);

  bool is_key_down_ = false;
  bool is_complete_ = false;
  Moment pressed_ = 0;
  std::optional<Moment> due_;
};

}  // namespace qelora::platform
