#include <gtest/gtest.h>

#include <QApplication>
#include <optional>

#include "support/home.h"

namespace qelora::test {
namespace {

class HomeForEachTest : public testing::EmptyTestEventListener {
  void OnTestStart(const testing::TestInfo&) override { home_.emplace(); }

  void OnTestEnd(const testing::TestInfo&) override {
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    home_.reset();
  }

  std::optional<Home> home_;
};

}  // namespace
}  // namespace qelora::test

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  qelora::test::UseOffscreenDisplay();
  const QApplication application(argc, argv);
  testing::UnitTest::GetInstance()->listeners().Append(new qelora::test::HomeForEachTest);
  return RUN_ALL_TESTS();
}
