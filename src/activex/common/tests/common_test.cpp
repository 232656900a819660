#include <gtest/gtest.h>

#include <QPalette>

#include "activex/common/readout.h"
#include "support/picture.h"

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

}  // namespace
}  // namespace qelora::activex
