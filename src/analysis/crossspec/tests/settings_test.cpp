#include "analysis/crossspec/settings.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "analysis/crossspec/parameters_dialog.h"
#include "analysis/crossspec/remote.h"
#include "support/instrument/running_dialog.h"

namespace qelora::crossspec {
namespace {

using analysis::Transform;
using namespace test;

const frame::ChannelList kChannels({{.id = 10, .name = "A", .rate_hz = 25'000},
                                    {.id = 11, .name = "B", .rate_hz = 25'000},
                                    {.id = 12, .name = "C", .rate_hz = 50}});

Settings Valid(Settings settings, const frame::ChannelList& channels = kChannels) {
  Validate(settings, channels);
  return settings;
}

TEST(Settings, TheLengthSuitsTheTransformAndTheRing) {
  const struct {
    Transform transform;
    int decade, wanted, length, padded;
  } cases[] = {
      {Transform::kDiscrete, 0, 2000, 2000, 4096},    {Transform::kFast, 0, 2000, 1024, 1024},
      {Transform::kFast, 0, 1 << 20, 65'536, 65'536}, {Transform::kDiscrete, 0, 1 << 20, 32'767, 65'536},
      {Transform::kDiscrete, 3, 25'000, 2500, 8192},  {Transform::kFast, 2, 65'536, 8192, 8192},
      {Transform::kDiscrete, 0, -5, 100, 256},
  };
  for (const auto& [transform, decade, wanted, length, padded] : cases) {
    const Settings settings = Valid({.block_length = wanted, .decade = decade, .transform = transform});
    EXPECT_EQ(settings.block_length, length) << wanted;
    EXPECT_EQ(settings.padded_length, padded) << wanted;
  }
}

TEST(Settings, AFasterSecondChannelShortensTheLongestBlock) {
  const frame::ChannelList channels({{.id = 1, .rate_hz = 50'000}, {.id = 2, .rate_hz = 250'000}});
  const Settings wanted{.block_length = 65'536, .channels = {0, 1}, .transform = Transform::kFast};
  EXPECT_EQ(Valid(wanted, channels).block_length, 16'384);
  Settings swapped = wanted;
  swapped.channels = {1, 0};
  EXPECT_EQ(Valid(swapped, channels).block_length, 65'536);

  ParametersDialog dialog(wanted, "", channels, nullptr);
  QComboBox& resolution = Control<QComboBox>(dialog, "resolution");
  EXPECT_EQ(resolution.count(), 8);
  Choose(Control<QComboBox>(dialog, "channel2"), 0);
  EXPECT_EQ(resolution.count(), 10);
}

TEST(Remote, ValuesAreLimitedAndCutToWholeNumbers) {
  using Field = std::function<double(const Settings&)>;
  const Field time = &Settings::averaging_s, length = &Settings::block_length;
  const struct {
    int code;
    double value;
    Field field;
    double expected;
  } cases[] = {
      {0, 2.9, [](auto& s) { return s.channels[0]; }, 2},
      {1, 1.9, [](auto& s) { return s.channels[1]; }, 1},
      {2, 9, &Settings::decade, 4},
      {3, 0.05, time, 0.1f},
      {3, 1e300, time, 1000},
      {3, NAN, time, 0.1f},
      {4, -1, length, 1024},
      {5, 6, [](auto& s) { return static_cast<int>(s.window); }, 5},
      {6, 99, [](auto& s) { return static_cast<int>(s.integration); }, 4},
      {7, 2, [](auto& s) { return static_cast<int>(s.averaging); }, 1},
      {8, 30'000, length, 25'000},
      {8, 3, length, 100},
      {15, 5, [](auto& s) { return s.open.imaginary_graph; }, 1},
      {18, 0.9, [](auto& s) { return s.open.response_graph; }, 0},
  };
  for (const auto& [code, value, field, expected] : cases) {
    Settings settings;
    ASSERT_TRUE(ChangeSettings({code, value, {}, {}}, settings));
    EXPECT_EQ(field(Valid(settings)), expected) << code << " " << value;
  }
  Settings settings;
  EXPECT_FALSE(ChangeSettings({20, 1, {}, {}}, settings));
}

TEST(ParametersDialog, TheResolutionsFollowChannelRangeAndTransformAndKeepTheirExactLengths) {
  ParametersDialog dialog({}, "", kChannels, nullptr);
  dialog.show();
  const auto list = [&](const char* name) -> QComboBox& { return Control<QComboBox>(dialog, name); };
  QComboBox& resolution = list("resolution");
  EXPECT_EQ(TextOf(resolution), "12.5");
  EXPECT_EQ(resolution.count(), 18);

  Choose(list("transform"), 0);
  EXPECT_EQ(dialog.ChosenSettings().block_length, 4096);
  ASSERT_EQ(resolution.count(), 10);
  for (int entry = 0; entry < 10; ++entry) {
    Choose(resolution, entry);
    EXPECT_EQ(dialog.ChosenSettings().block_length, 128 << entry);
  }

  Choose(list("range"), 3);
  EXPECT_EQ(resolution.count(), 5) << "that ring delivers at most 2048";
  Choose(list("channel1"), 2);
  EXPECT_EQ(TextOf(Control(dialog, "rate")), "50");
  EXPECT_EQ(TextOf(list("range")), "0.02");
  EXPECT_EQ(dialog.ChosenSettings().channels, (std::array{2, 0}));
}

}  // namespace
}  // namespace qelora::crossspec
