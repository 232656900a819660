#include "formats/rtf_writer.h"

#include <algorithm>

#include "platform/files.h"
#include "platform/text.h"

namespace qelora::formats {
namespace {

/// A4 with margins of 2 cm, and 12 points of one font.
constexpr char kRtfStart[] = R"({\rtf1\ansi\ansicpg1251\uc1\deff0{\fonttbl{\f0\froman\fcharset204 Times New Roman;}})"
                             R"(\paperw11906\paperh16838\margl1134\margr1134\margt1134\margb1134\f0\fs24)"
                             "\r\n";
constexpr double kTextWidthTwips = 11906 - 2 * 1134;
constexpr double kTwipsPerPixel = 15;
constexpr char kParagraphEnd[] = "\\par\r\n";
constexpr qsizetype kPictureBytesPerLine = 64;

QByteArray RtfCharacter(char16_t unit) {
  if (unit == '\t') return "\\tab ";
  if (unit == '\n') return "\\line ";
  if (unit < ' ') return {};
  if (unit > '~') {  // Its code, and for readers without Unicode its byte in the code page.
    return "\\u" + QByteArray::number(static_cast<std::int16_t>(unit)) + "\\'" + platform::ToAnsi({&unit, 1}).toHex();
  }
  const QByteArray plain(1, static_cast<char>(unit));
  return unit == '\\' || unit == '{' || unit == '}' ? '\\' + plain : plain;
}

}  // namespace

void RtfWriter::AddParagraph(const QString& text) {
  for (const QChar character : text) body_ += RtfCharacter(character.unicode());
  body_ += kParagraphEnd;
}

void RtfWriter::AddPicture(const QByteArray& png, const QSize& size) {
  const QSize twips = size * std::min(kTwipsPerPixel, kTextWidthTwips / std::max(size.width(), 1));
  body_ += QString::asprintf("{\\pict\\pngblip\\picw%d\\pich%d\\picwgoal%d\\pichgoal%d\r\n", size.width(),
                             size.height(), twips.width(), twips.height())
               .toLatin1();
  for (qsizetype at = 0; at < png.size(); at += kPictureBytesPerLine) {
    body_ += png.mid(at, kPictureBytesPerLine).toHex() + "\r\n";
  }
  body_ += '}';
  body_ += kParagraphEnd;
}

bool RtfWriter::Save(const QString& path) const {
  return platform::ReplaceFile(path, QByteArray(kRtfStart + body_ + '}'));
}

}  // namespace qelora::formats
