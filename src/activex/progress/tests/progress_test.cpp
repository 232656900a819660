#include <gtest/gtest.h>

#include <QTest>

#include "activex/progress/progress_ctrl.h"
#include "support/picture.h"

namespace qelora::activex {
namespace {

TEST(Progress, BlockRunsOnlyWhileItIsShown) {
  QWidget window;
  CDQxProgress progress(&window);
  progress.resize(400, 300);
  progress.SetBarColor(0x0000FF);
  progress.SetStepMs(2);
  EXPECT_FALSE(progress.IsMoving());

  window.show();
  const auto block = [&] { return test::RedBounds(progress.grab().toImage()); };
  const QRect first = block();
  EXPECT_TRUE(first.contains(10, 150));
  EXPECT_TRUE(QTest::qWaitFor([&] { return block().left() > first.left(); }, 30'000));

  window.hide();
  EXPECT_FALSE(progress.IsMoving());
}

}  // namespace
}  // namespace qelora::activex
