#include <gtest/gtest.h>

#include "activex/chart/keys.h"
#include "activex/chart/zones.h"

namespace qelora::chart {
namespace {

TEST(Zones, StripsAreCutIntoQuarters) {
  const QRect plot(30, 20, 400, 400);
  const struct {
    QPoint point;
    Zone zone;
  } cases[] = {{{5, 20}, Zone::kScrollUp},       {{5, 130}, Zone::kZoomInY},    {{30, 220}, Zone::kZoomOutY},
               {{5, 419}, Zone::kScrollDown},    {{5, 430}, Zone::kAutoScale},  {{5, 520}, Zone::kNone},
               {{31, 420}, Zone::kScrollLeft},   {{130, 425}, Zone::kZoomOutX}, {{329, 425}, Zone::kZoomInX},
               {{429, 425}, Zone::kScrollRight}, {{430, 425}, Zone::kNone},     {{31, 419}, Zone::kPlot},
               {{100, 19}, Zone::kNone}};
  for (const auto& [point, zone] : cases) EXPECT_EQ(ZoneAt(plot, point), zone) << point.x() << ", " << point.y();
  EXPECT_EQ(ZoneAt({}, {0, 0}), Zone::kNone);
}

TEST(Keys, RussianLettersCountAsTheLatinOnesOnTheirKeys) {
  const std::pair<int, Qt::Key> cases[] = {{U'Ф', Qt::Key_A}, {U'в', Qt::Key_D},           {U'С', Qt::Key_C},
                                           {U'Т', Qt::Key_N}, {U'Е', Qt::Key_T},           {U'Я', Qt::Key_Z},
                                           {'C', Qt::Key_C},  {Qt::Key_Left, Qt::Key_Left}};
  for (const auto& [pressed, key] : cases) {
    EXPECT_EQ(LayoutIndependentKey(QKeyEvent(QEvent::KeyPress, pressed, Qt::NoModifier)), key);
  }
}

}  // namespace
}  // namespace qelora::chart
