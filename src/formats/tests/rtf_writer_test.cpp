#include "formats/rtf_writer.h"

#include <gtest/gtest.h>

#include <QBuffer>

#include "support/home.h"
#include "support/rtf.h"

namespace qelora::formats {
namespace {

TEST(RtfWriter, AnOutsideReaderFindsAnyTextAndThePicture) {
  const QString awkward = R"(Проект: "C:\new{1}\par" №5)";
  QImage picture(700, 30, QImage::Format_RGB32);
  picture.fill(Qt::darkCyan);
  QBuffer png;
  ASSERT_TRUE(picture.save(&png, "PNG"));

  RtfWriter writer;
  writer.AddParagraph(awkward);
  writer.AddParagraph("Вторая строка");
  writer.AddPicture(png.data(), picture.size());
  const QString path = test::ScratchPath("report.rtf");
  ASSERT_TRUE(writer.Save(path));

  const test::RtfContent content = test::ReadRtf(path);
  EXPECT_TRUE(content.text.contains(awkward + "\nВторая строка\n")) << content.text.toStdString();
  EXPECT_EQ(content.pictures, QList{picture});
  EXPECT_FALSE(writer.Save(path + "/below a file.rtf"));
}

}  // namespace
}  // namespace qelora::formats
