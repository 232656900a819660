#include "analysis/narrowspec/settings.h"

#include <gtest/gtest.h>

namespace qelora::narrowspec {
namespace {

using analysis::Transform;

Settings Valid(Settings settings) {
  Validate(settings);
  return settings;
}

TEST(Settings, TheLengthSuitsTheTransformAndTheRing) {
  const struct {
    Transform transform;
    int decade, wanted, length, padded_length;
  } cases[] = {{Transform::kDiscrete, 0, 2000, 2000, 8192},          {Transform::kFast, 0, 2000, 1024, 1024},
               {Transform::kDiscrete, 0, 250'000, 125'000, 524'288}, {Transform::kFast, 1, 65'536, 16'384, 16'384},
               {Transform::kDiscrete, 9, 20'000, 2500, 16'384},      {Transform::kDiscrete, 0, -1, 100, 512}};
  for (const auto& [transform, decade, wanted, length, padded_length] : cases) {
    const Settings settings = Valid({.decade = decade, .transform = transform, .length = wanted});
    EXPECT_EQ(settings.length, length) << wanted;
    EXPECT_EQ(settings.padded_length, padded_length) << wanted;
  }
}

TEST(Settings, RestoringTheBandKeepsAllOtherChanges) {
  const Settings previous = Valid({});
  Settings changed = Valid({.decade = 1, .transform = Transform::kFast, .window = dsp::WindowKind::kHamming});
  EXPECT_TRUE(RestoreBand(changed, previous));
  EXPECT_EQ(frame::ToBytes(changed), frame::ToBytes(Valid({.decade = 1})));

  Settings same_band = Valid({.transform = Transform::kFast, .length = 4096});
  EXPECT_FALSE(RestoreBand(same_band, Valid({.length = 4096})));
  EXPECT_EQ(same_band.transform, Transform::kFast);
}

}  // namespace
}  // namespace qelora::narrowspec
