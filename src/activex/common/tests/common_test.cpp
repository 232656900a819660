#include <gtest/gtest.h>

#include <QPalette>
#include <QTest>

#include "activex/common/address_box.h"
#include "activex/common/number_entry.h"
#include "activex/common/readout.h"
#include "platform/numbers.h"
#include "support/picture.h"
#include "support/typed_numbers.h"

namespace qelora::activex {
namespace {

TEST(OleColor, RedIsTheLowByteAndSystemColoursFollowThePalette) {
  EXPECT_EQ(FromOleColor(0xF7CB01), QColor(0x01, 0xCB, 0xF7));
  EXPECT_EQ(ToOleColor(QColor(0x40, 0x20, 0x10)), 0x102040u);
  EXPECT_EQ(FromOleColor(kButtonFace), QPalette().color(QPalette::Window));
}

TEST(Bevel, ShadesOnlyTheEdgesAskedFor) {
  QImage image(20, 20, QImage::Format_RGB32);
  image.fill(Qt::gray);
  const QRgb plain = image.pixel(10, 10);
  QPainter painter(&image);
  DrawBevel(painter, image.rect(), Relief::kSunken, Qt::TopEdge | Qt::BottomEdge);
  EXPECT_LT(qGray(image.pixel(10, 1)), qGray(plain));
  EXPECT_GT(qGray(image.pixel(10, 18)), qGray(plain));
  EXPECT_EQ(image.pixel(0, 10), plain);
  EXPECT_EQ(image.pixel(19, 10), plain);
}

TEST(Readout, TextOfAnyLengthFillsThePanelWithoutTouchingItsEdge) {
  Readout readout;
  readout.resize(200, 60);
  readout.SetTextColor(0x0000FF);
  readout.SetBackColor(0xF7CB01);
  for (const char* text : {"8", "Гц", "скз 1234.567", "частота 123456.789012 Гц"}) {
    readout.SetText(text);
    const QImage image = readout.grab().toImage();
    const QRect ink = test::RedBounds(image);
    EXPECT_TRUE(image.rect().adjusted(3, 3, -3, -3).contains(ink)) << text;
    EXPECT_TRUE(ink.height() >= 28 || ink.width() >= 170) << text;
    EXPECT_EQ(image.pixelColor(3, 30), QColor(0x01, 0xCB, 0xF7));
  }
}

TEST(AddressBox, TakesOnlyWhatCanBecomeAnAddress) {
  const struct {
    const char* typed;
    const char* shown;
    std::optional<std::uint32_t> address;
  } cases[] = {{"192.168.0.76", "192.168.0.76", 0xC0A8004C},
               {"1921680,76", "192.168.0.76", 0xC0A8004C},
               {"10 x0.-0.2567", "10.0.0.25", 0x0A000019},
               {"300.1", "30.0.1", {}},
               {"1..3.4.", "1..3.4", {}}};
  for (const auto& [typed, shown, address] : cases) {
    AddressBox box;
    QTest::keyClicks(&box, typed);
    EXPECT_EQ(box.text(), shown);
    EXPECT_EQ(box.Address(), address) << typed;
  }
  AddressBox box;
  box.SetAddress(0xFF00FE01);
  EXPECT_EQ(box.text(), "255.0.254.1");

  QFocusEvent enter(QEvent::FocusIn, Qt::MouseFocusReason);
  QApplication::sendEvent(&box, &enter);
  QTest::mouseClick(&box, Qt::LeftButton);
  QTest::keyClicks(&box, "10.0.0.1");
  EXPECT_EQ(box.text(), "10.0.0.1");
  QTest::mouseClick(&box, Qt::LeftButton, {}, {box.width() - 2, box.height() / 2});
  QTest::keyClicks(&box, "2");
  EXPECT_EQ(box.text(), "10.0.0.12") << "a further click goes to its place";
}

TEST(RestrictToNumber, AnEntryThatIsNoneGivesWayToTheOneBefore) {
  QLineEdit box("8 %");
  RestrictToNumber(&box, Sign::kPositive);
  const auto enter = [&](const QString& text) {
    test::Retype(box, text);
    QTest::keyClick(&box, Qt::Key_Return);
    return box.text();
  };
  EXPECT_EQ(enter("-5"), "8 %");
  test::ExpectTypedNumbers(0, 1e6, [&](const QString& text) { return *platform::ParseNumber(enter(text)); });

  enter("1,25");
  box.setCursorPosition(1);
  for (const auto key : {Qt::Key_5, Qt::Key_Right, Qt::Key_Backspace, Qt::Key_Period}) QTest::keyClick(&box, key);
  EXPECT_EQ(box.text(), "15.25");
  box.setSelection(2, 1);
  QTest::keyClick(&box, Qt::Key_Comma);
  QTest::keyClick(&box, Qt::Key_Return);
  EXPECT_EQ(box.text(), "15,25");
}

}  // namespace
}  // namespace qelora::activex
