#include "activex/levelbar/levelbar_ctrl.h"

#include <gtest/gtest.h>

#include <QTableWidget>

#include "activex/common/look.h"
#include "activex/levelbar/level_delegate.h"

namespace qelora::activex {
namespace {

/// How far along the bar, from its left or lower end, the last lit lamp stands, and its colour.
std::pair<double, QColor> LastLamp(QWidget& bar, const QRect& area) {
  QImage image = bar.grab(area).toImage();
  if (image.height() > image.width()) image = image.transformed(QTransform().rotate(90));
  for (int x = image.width() - 1; x >= 0; --x) {
    const QColor color = image.pixelColor(x, image.height() / 2);
    if (color == kSafe || color == kCaution || color == kDanger) return {1.0 * x / image.width(), color};
  }
  return {0, QColor()};
}

TEST(LevelBar, LampsReachTheLevelLyingAndStanding) {
  const struct {
    double level;
    double reach;
    QColor color;
  } cases[] = {{0, 0, {}},        {-4, 0, {}},          {std::nan(""), 0, {}}, {1e-4, 0, kSafe},
               {0.5, 0.5, kSafe}, {0.8, 0.8, kCaution}, {1, 1, kDanger},       {1e30, 1, kDanger}};
  for (const QSize size : {QSize(300, 18), QSize(18, 300)}) {
    CLevelbarCtrl bar;
    bar.resize(size);
    for (const auto& [level, reach, color] : cases) {
      bar.SetLevel(level);
      const auto [shown_reach, shown_color] = LastLamp(bar, bar.rect());
      EXPECT_NEAR(shown_reach, reach, 0.03) << level;
      EXPECT_EQ(shown_color, color) << level;
    }
  }
}

TEST(LevelBar, TheDelegatePaintsEachCellsOwnLevel) {
  QTableWidget table(2, 2);
  table.resize(600, 200);
  table.setColumnWidth(1, 300);
  table.setItemDelegateForColumn(1, new LevelDelegate(&table));
  for (const auto& [row, level] : {std::pair(0, 0.3), std::pair(1, 0.8)}) {
    const QModelIndex cell = table.model()->index(row, 1);
    table.model()->setData(cell, level, LevelDelegate::kLevelRole);
    EXPECT_NEAR(LastLamp(*table.viewport(), table.visualRect(cell)).first, level, 0.03);
  }
}

}  // namespace
}  // namespace qelora::activex
