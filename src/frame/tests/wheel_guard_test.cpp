#include "frame/wheel_guard.h"

#include <gtest/gtest.h>

#include <QComboBox>
#include <QVBoxLayout>

#include "frame/spin_box.h"
#include "support/input.h"

namespace qelora::frame {
namespace {

/// One notch towards the user. Returns whether the control keeps it from the page below.
bool Takes(QWidget& control) {
  QWheelEvent event({1, 1}, control.mapToGlobal(QPointF(1, 1)), {}, {0, -120}, {}, {}, Qt::NoScrollPhase, false);
  QApplication::sendEvent(&control, &event);
  return event.isAccepted();
}

TEST(WheelGuard, AListOrNumberBoxTurnsOnlyAfterAClickAndElseThePageScrolls) {
  WheelGuard guard;
  qApp->installEventFilter(&guard);
  QWidget page;
  auto* layout = new QVBoxLayout(&page);
  auto* list = new QComboBox;
  list->addItems({"10", "100", "1000"});
  list->setEditable(true);
  auto* number = new SpinBox<QSpinBox>;
  number->setValue(5);
  layout->addWidget(list);
  layout->addWidget(number);
  page.show();
  QApplication::setActiveWindow(&page);

  for (QWidget* box : std::initializer_list<QWidget*>{list, number}) {
    box->setFocus();  // As a dialog does with its first control.
    EXPECT_FALSE(Takes(*box));
    EXPECT_NE(box->focusPolicy(), Qt::WheelFocus);
  }
  QTest::mouseClick(list->lineEdit(), Qt::LeftButton);
  EXPECT_TRUE(Takes(*list));
  EXPECT_FALSE(Takes(*number));
  EXPECT_EQ(list->currentIndex(), 1);
  EXPECT_EQ(number->value(), 5);
}

TEST(SpinBox, TakesAWholeEntryOrNothingOfIt) {
  SpinBox<QSpinBox> whole;
  SpinBox<QDoubleSpinBox> decimal;
  whole.setRange(0, 5000);
  decimal.setRange(0, 5000);
  const struct {
    const char* typed;
    int whole;
    double decimal;
  } cases[] = {{"2,5", 7, 2.5}, {"1 234", 1234, 1234}, {"1e3", 1000, 1000}, {"50000", 7, 7},
               {"2,", 2, 2},    {"1 2", 7, 7},         {"1/8", 7, 7}};
  for (const auto& [typed, expected_whole, expected_decimal] : cases) {
    const auto value_after = [typed = typed](auto& box) {
      box.setValue(7);
      box.selectAll();
      QTest::keyClicks(&box, typed);
      QTest::keyClick(&box, Qt::Key_Return);
      return box.value();
    };
    EXPECT_EQ(value_after(whole), expected_whole) << typed;
    EXPECT_EQ(value_after(decimal), expected_decimal) << typed;
  }
}

}  // namespace
}  // namespace qelora::frame
