#include "analysis/windows/placement.h"

#include <gtest/gtest.h>

#include <QScreen>
#include <QWidget>
#include <vector>

namespace qelora::analysis {
namespace {

constexpr QSize kWindow{680, 440};

TEST(Placement, FourWindowsFindRoomAroundAMainWindowInTheMiddleOfASecondScreen) {
  const QRect screen(1920, 0, 1920, 1080);
  std::vector<Neighbour> windows{{QRect(2450, 300, 860, 480), 10}};
  for (int opened = 0; opened < 4; ++opened) {
    const QRect frame = FindPlace(screen, kWindow, windows, screen.center().x());
    EXPECT_TRUE(screen.contains(frame));
    for (const Neighbour& window : windows) EXPECT_FALSE(frame.intersects(window.frame)) << opened;
    windows.push_back({frame});
  }
}

TEST(Placement, OnACrowdedScreenNoWindowTakesAnothersPlace) {
  const QRect screen(0, 0, 1366, 768);
  std::vector<Neighbour> windows{{QRect(250, 140, 860, 480), 10}};
  for (int opened = 0; opened < 6; ++opened) {
    const QRect frame = FindPlace(screen, kWindow, windows, screen.center().x());
    EXPECT_TRUE(screen.contains(frame));
    for (const Neighbour& window : windows) EXPECT_FALSE(frame.contains(window.frame)) << opened;
    windows.push_back({frame});
  }
  EXPECT_EQ(FindPlace({0, 0, 640, 400}, kWindow, {}, 0), QRect(0, 0, 640, 400));
}

TEST(Placement, RoomIsLeftForATitleBarWhileTheMainWindowHasNone) {
  constexpr int kLowTitleBar = 20;
  const QWidget unseen_main;
  const QRect screen = unseen_main.screen()->availableGeometry();
  QWidget window;
  window.resize(screen.size());
  PlaceBeside(window, unseen_main);
  EXPECT_TRUE(screen.contains(QRect(window.pos(), window.size() + QSize(0, kLowTitleBar))));
}

}  // namespace
}  // namespace qelora::analysis
