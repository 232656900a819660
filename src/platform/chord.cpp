#include "platform/chord.h"

#include <utility>

namespace qelora::platform {
namespace {

constexpr Chord::Moment kOneBlowMs = 50;
constexpr Chord::Moment kMeantMs = 100;

}  // namespace

bool Chord::Update(bool is_key_down, bool are_modifiers_down, Moment now) {
  // A busy thread may learn only from a release that the chord was held long enough.
  const bool was_due = TakeDue(now);
  if (!std::exchange(is_key_down_, is_key_down)) pressed_ = now;
  const bool was_complete = std::exchange(is_complete_, is_key_down && are_modifiers_down);
  if (!is_complete_) due_.reset();
  if (is_complete_ && !was_complete) due_ = now - pressed_ <= kOneBlowMs ? now : now + kMeantMs;
  return TakeDue(now) || was_due;
}

bool Chord::TakeDue(Moment now) {
  if (!due_ || static_cast<std::int32_t>(now - *due_) < 0) return false;
  due_.reset();
  return true;
}

}  // namespace qelora::platform
