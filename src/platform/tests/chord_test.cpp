#include "platform/chord.h"

#include <gtest/gtest.h>

#include <string_view>
#include <vector>

namespace qelora::platform {
namespace {

struct Change {
  int ms;
  bool is_key_down;
  bool are_modifiers_down;
};

/// The moments at which it acts, when each change is told at once.
std::vector<int> ActsOf(const std::vector<Change>& changes, Chord::Moment start) {
  Chord chord;
  std::vector<int> acts;
  Change state{};
  const auto update = [&](Chord::Moment now) {
    if (chord.Update(state.is_key_down, state.are_modifiers_down, now)) acts.push_back(static_cast<int>(now - start));
  };
  for (const Change& change : changes) {
    if (chord.due() && static_cast<int>(*chord.due() - start) < change.ms) update(*chord.due());
    state = change;
    update(start + change.ms);
  }
  if (chord.due()) update(*chord.due());
  return acts;
}

TEST(Chord, ActsInEitherOrderOfItsKeysButNotInQuickTyping) {
  const struct {
    std::string_view name;
    std::vector<Change> changes;
    std::vector<int> acts;
  } cases[] = {
      {"Ctrl first", {{0, false, true}, {900, true, true}, {905, false, true}}, {900}},
      {"one blow, space first", {{0, true, false}, {30, true, true}, {35, false, false}}, {30}},
      {"both held, space first", {{0, true, false}, {300, true, true}}, {400}},
      {"space, then Ctrl+S", {{0, true, false}, {70, true, true}, {160, false, true}, {200, false, false}}, {}},
      {"the same twice", {{0, true, false}, {70, true, true}, {90, true, false}, {120, true, true}}, {220}},
      {"a second press of the space bar",
       {{0, false, true}, {10, true, true}, {50, false, true}, {90, true, true}},
       {10, 90}},
  };
  for (const Chord::Moment start : {5000U, 0U - 20U}) {
    for (const auto& [name, changes, acts] : cases) EXPECT_EQ(ActsOf(changes, start), acts) << name;
  }
}

TEST(Chord, ActsAlsoWhenTheReleaseIsHeardAtOnceWithThePress) {
  Chord chord;
  EXPECT_FALSE(chord.Update(true, false, 0));
  EXPECT_FALSE(chord.Update(true, true, 300));
  EXPECT_TRUE(chord.Update(false, true, 450));
}

}  // namespace
}  // namespace qelora::platform
