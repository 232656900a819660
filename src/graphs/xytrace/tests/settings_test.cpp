#include "graphs/xytrace/settings.h"

#include <gtest/gtest.h>

#include "graphs/xytrace/pairing.h"
#include "support/fake_clock.h"

namespace qelora::xytrace {
namespace {

TEST(XytraceSettings, AValueEndsWithItsLineAndIsBroughtIntoRange) {
  Settings settings;
  EXPECT_FALSE(ReadSettings("12\nZ = 1\n", settings));
  EXPECT_TRUE(ReadSettings("5\nX2 =\nY = 9\nOther = X = 3\nMode =\nDispDX = -1\r\nX1 == a b \r\nTime = 0", settings));
  EXPECT_EQ(settings.sources[kX].channel_names, (std::array<QString, 2>{"a b ", ""}));
  EXPECT_EQ(settings.sources[kX].instrument, 0);
  EXPECT_EQ(settings.sources[kY].instrument, 4);
  EXPECT_EQ(settings.mode, 1);
  EXPECT_EQ(settings.x_view.span, 14'000);
  EXPECT_EQ(settings.Points(1), 1);
  ReadSettings("Time = 99999999999", settings);
  EXPECT_EQ(settings.Points(0.1), 1'000'000);
}

TEST(XytraceSettings, AnEqualNameGoesBeforeOneThatBeginsWithIt) {
  const frame::ChannelList channels({{1, "A"}, {2, "Sig_10"}, {3, "Sig_1"}, {4, "Sig_1"}});
  EXPECT_EQ(FindChannel(channels, "Sig_1"), 2);
  EXPECT_EQ(FindChannel(channels, "Sig"), 1);
  EXPECT_EQ(FindChannel(channels, "B"), std::nullopt);
}

TEST(XytraceSettings, AStoredNameIsFoundAgainWhateverItsLetters) {
  const QStringList names{"Первый", " Ось", "Θ1", "=X", "Ось 2"};
  std::vector<frame::ChannelInfo> infos;
  for (const QString& name : names) infos.push_back({static_cast<int>(infos.size()), name});
  const frame::ChannelList channels(infos);
  for (int index = 0; index < names.size(); ++index) {
    Settings stored;
    stored.sources[kX].channel_names[0] = names[index];
    Settings settings;
    ReadSettings(WriteSettings(stored), settings);
    EXPECT_EQ(FindChannel(channels, settings.sources[kX].channel_names[0]), index) << names[index].toStdString();
  }
  // Names once held tabs, and marks of the direction of writing, which the file cannot hold.
  for (const char* name : {"Ось\t2", "Ось?2"}) EXPECT_EQ(FindChannel(channels, name), 4) << name;
}

TEST(Pairing, AReadingWithin30MsOfAnyOtherMakesAPointOnceBothMetersHaveSpoken) {
  const struct {
    int after_ms;
    Axis axis;
    float value;
    std::optional<std::array<float, 2>> point;
  } readings[] = {{0, kX, 1, {}}, {10, kX, 2, {}}, {20, kY, 3, {{2, 3}}}, {40, kX, 4, {}}, {10, kX, 5, {{5, 3}}}};
  test::FakeClock clock;
  Pairing pairing(clock);
  for (const auto& [after_ms, axis, value, point] : readings) {
    clock.Advance(std::chrono::milliseconds(after_ms));
    EXPECT_EQ(pairing.Take(axis, value), point) << value;
  }
  pairing.Restart();
  EXPECT_FALSE(pairing.Take(kY, 6));
}

}  // namespace
}  // namespace qelora::xytrace
