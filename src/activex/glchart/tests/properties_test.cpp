#include <cmath>
#include <cstring>
#include <random>

#include "activex/glchart/repaint_gate.h"
#include "activex/glchart/tests/chart_fixture.h"
#include "support/wait.h"

namespace qelora::glchart {
namespace {

TEST_F(Glchart, SettersClampInsteadOfFailing) {
  const struct {
    const char* name;
    double set;
    double kept;
  } cases[] = {{"Size", 600000, 500000}, {"Size", 0, 1},        {"Number", 241, 240},        {"Ind", 300, 239},
               {"TypeGrf", 3, 1},        {"TypeGrf", -1, 0},    {"TypeLine", 2, 1},          {"UporDelta", 0, 1e-12},
               {"Reference", -3, 1},     {"CommentInd", 12, 8}, {"Mathly", NAN, 0},          {"Mathdy", INFINITY, 100},
               {"LineWidth", 11, 10},    {"FontSize", 40, 26},  {"NumVisiblePoints", -7, -1}};
  for (const auto& [name, set, kept] : cases) {
    ASSERT_TRUE(chart_.setProperty(name, set)) << name;
    EXPECT_EQ(chart_.property(name).toDouble(), kept) << name << " = " << set;
  }
}

TEST_F(Glchart, IndReloadsOnlyTheColourAndUnchangedValuesStillAct) {
  chart_.SetNumber(3);
  chart_.SetInd(2);
  EXPECT_NE(chart_.ClrGrf(), kRed);
  EXPECT_EQ(chart_.Valid(), 1);
  EXPECT_EQ(Block().Valid[2], 0);
  chart_.SetValid(1);
  EXPECT_EQ(Block().Valid[2], 1);

  chart_.SetNumber(1);
  EXPECT_EQ(chart_.Ind(), 0);
  EXPECT_EQ(chart_.Paint(std::vector{1.F}), 0);
  EXPECT_EQ(chart_.Paint({}), -2);
}

TEST_F(Glchart, TheWindowStaysInsideTheData) {
  chart_.Paint(std::vector{1.F});
  EXPECT_DOUBLE_EQ(Block().Mathlx, -0.5);
  EXPECT_DOUBLE_EQ(Block().Mathdx, 100);
  EXPECT_EQ(chart_.getEndPoint(), 100);

  chart_.SetNarrowspec(1);
  chart_.Paint(std::vector{1.F});
  EXPECT_DOUBLE_EQ(Block().Mathlx, 0.5);

  chart_.SetMathdx(0.1);
  EXPECT_NEAR(Block().Mathdx, 3, 0.05);

  chart_.SetTypeXAxis(1);
  chart_.SetMathlx(0);
  chart_.SetMathdx(1000);
  EXPECT_DOUBLE_EQ(Block().Mathlx, 0);
  EXPECT_NEAR(Block().Mathdx, std::log10(99), 1e-12);
}

TEST_F(Glchart, FitLeavesATenthAboveAndBelowOnEveryScale) {
  const struct {
    int data, scale;
    double low, high, start, span;
  } cases[] = {{0, 0, 10, 20, 9, 12},
               {0, 1, 10, 1000, 0.8, 2.4},
               {0, 2, 1e-5, 1e-4, 18, 24},
               {1, 2, -40, 60, -50, 120},
               {1, 1, 120, 140, -0.1, 1.2},
               {0, 0, 5, 5, 4.9999, 0.0012},
               {0, 2, 0, 1e-11, -100.0001, 0.0012}};
  for (const auto& c : cases) {
    chart_.SetTypeYData(c.data);
    chart_.SetTypeYAxis(c.scale);
    Load(100, [&](int i) { return i == 7 ? NAN : i % 2 ? c.low : c.high; });
    chart_.AutoScaleY();
    EXPECT_NEAR(chart_.Mathly(), c.start, 1e-6) << c.low;
    EXPECT_NEAR(chart_.Mathdy(), c.span, 1e-6) << c.low;
  }
}

TEST_F(Glchart, ASavedBlockRestoresWindowAndColoursOverALaterSetUp) {
  Load(1000, [](int i) { return i; });
  chart_.SetMathdx(200);
  chart_.SetMathlx(300);
  SetYWindow(-5, 70);
  chart_.SetClrFon(0x102030);
  chart_.SetPx(350);
  chart_.SetReference(2);
  GraphBlock saved = Block();

  CGlchartCtrl other;
  other.OutWindPtr(saved);
  other.SetSize(1000);
  other.SetXend(1000);
  other.SetMathdx(1000);
  ASSERT_TRUE(test::WaitFor([&] { return other.Mathlx() == 300; }));
  EXPECT_EQ(other.Mathdx(), 200);
  EXPECT_EQ(other.Mathly(), -5);
  EXPECT_EQ(other.Mathdy(), 70);
  EXPECT_EQ(other.ClrFon(), 0x102030U);
  EXPECT_EQ(other.ClrGrf(), kRed);
  EXPECT_EQ(other.Px(), 350);
  EXPECT_EQ(other.Reference(), 1e-6);

  saved.BlockSize = 54031;
  saved.Mathly = 1;
  EXPECT_EQ(other.OutWindPtr(saved), 1);
  EXPECT_EQ(BlockOf(other).Mathly, -5);
}

TEST_F(Glchart, ABlockOfRandomBytesIsClampedAndDrawn) {
  std::mt19937 random(1);
  Load(1000, [](int i) { return std::sin(i); });
  for (int round = 0; round < 200; ++round) {
    std::vector<std::uint32_t> words(kGraphBlockSize / 4);
    for (auto& word : words) word = random() % 2 ? random() : random() % 3;
    GraphBlock block;
    std::memcpy(&block, words.data(), sizeof block);
    block.BlockSize = kGraphBlockSize;
    if (round % 4 == 0) block.Mathly = block.Mathdx = NAN;
    chart_.OutWindPtr(block);
    Picture();
    block = Block();
    ASSERT_TRUE(block.Px >= 0 && block.Px < 1000 && block.LineWidth[0] >= 1 && block.LineWidth[0] <= 10);
    ASSERT_TRUE(block.Mathdx > 0 && block.Mathdy > 0 && std::isfinite(block.Mathlx) && std::isfinite(block.Mathly));
    ASSERT_TRUE(chart_.AltCoords() >= 0 && chart_.AltCoords() <= 3 && block.FontSize <= 26);
  }
}

TEST_F(Glchart, SavedPropertiesRebuildTheChart) {
  Load(1000, [](int i) { return i; });
  chart_.SetMathdx(20);
  chart_.SetMathlx(950);
  chart_.SetLog(1);
  chart_.SetTextYAxis("м/с");
  const QVariantMap saved = chart_.SaveProperties();
  EXPECT_EQ(saved["Log"], 1);
  CGlchartCtrl other;
  const activex::OleColor behind = activex::ToOleColor(other.palette().color(QPalette::Window));
  EXPECT_EQ(std::tuple(other.ClrGrf() ^ behind, other.ClrDig() ^ behind), std::tuple(0x2020C0U, 0x008000U));
  other.LoadProperties(saved);
  EXPECT_EQ(other.SaveProperties(), saved);

  other.setPalette(QPalette(Qt::black));
  other.LoadProperties({{"Number", 2}});
  EXPECT_EQ(std::tuple(other.Number(), other.Size(), other.Mathlx(), other.ClrDig()), std::tuple(2, 100, 0, 0x008000U));
}

TEST(RepaintGate, UnderLoadRepaintsAreMergedButNeverDropped) {
  int load = 80;
  int repaints = 0;
  RepaintGate gate([&] { return load; }, [&] { ++repaints; });
  gate.Request();
  gate.Request();
  EXPECT_EQ(repaints, 0);
  ASSERT_TRUE(test::WaitFor([&] { return repaints == 1; }));
  load = 79;
  gate.Request();
  EXPECT_EQ(repaints, 2);
}

}  // namespace
}  // namespace qelora::glchart
