#include "platform/text.h"

#include <QFile>
#include <algorithm>
#include <string_view>

namespace qelora::platform {
namespace {

constexpr char16_t kFirstNonAscii = 0x80;

/// The characters of the bytes from 0x80 on.
constexpr std::u16string_view kWindows1251 =
    u"ЂЃ‚ѓ„…†‡€‰Љ‹ЊЌЋЏђ‘’“”•–—\u0098™љ›њќћџ\u00A0ЎўЈ¤Ґ¦§Ё©Є«¬\u00AD®Ї°±Ііґµ¶·ё№є»јЅѕї"
    u"АБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯабвгдежзийклмнопрстуфхцчшщъыьэюя";
constexpr std::u16string_view kCp866 =
    u"АБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯабвгдежзийклмноп░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
    u"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀рстуфхцчшщъыьэюяЁёЄєЇїЎў°∙·√№¤■\u00A0";
static_assert(kWindows1251.size() == 128 && kCp866.size() == 128);

QByteArray Encode(QStringView text, std::u16string_view upper_half) {
  QByteArray bytes;
  bytes.reserve(text.size());
  for (const QChar character : text) {
    if (character.unicode() < kFirstNonAscii) {
      bytes += character.toLatin1();
    } else if (const std::size_t index = upper_half.rfind(character.unicode()); index != upper_half.npos) {
      bytes += static_cast<char>(kFirstNonAscii + index);
    } else if (!character.isLowSurrogate()) {
      bytes += '?';
    }
  }
  return bytes;
}

QString Decode(QByteArrayView bytes, std::u16string_view upper_half) {
  QString text(bytes.size(), Qt::Uninitialized);
  std::ranges::transform(bytes, text.begin(), [upper_half](unsigned char byte) {
    return QChar(byte < kFirstNonAscii ? char16_t{byte} : upper_half[byte - kFirstNonAscii]);
  });
  return text;
}

template <typename Char>
qsizetype TextLength(std::span<const Char> field) {
  return std::ranges::find(field, Char{0}) - field.begin();
}

template <typename Char>
bool Store(std::span<Char> field, const Char* text, std::size_t length) {
  if (field.empty()) return false;
  const std::size_t stored = std::min(length, field.size() - 1);
  std::fill(std::copy_n(text, stored, field.begin()), field.end(), Char{0});
  return stored == length;
}

}  // namespace

QByteArray ToAnsi(QStringView text) {
  return Encode(text, kWindows1251);
}

QString FromAnsi(QByteArrayView bytes) {
  return Decode(bytes, kWindows1251);
}

QByteArray ToOem(QStringView text) {
  return Encode(text, kCp866);
}

QString FromOem(QByteArrayView bytes) {
  return Decode(bytes, kCp866);
}

QString ReadField(std::span<const char> field) {
  return FromAnsi({field.data(), TextLength(field)});
}

QString ReadField(std::span<const char16_t> field) {
  return QStringView(field.data(), TextLength(field)).toString();
}

bool WriteField(std::span<char> field, QStringView text) {
  const QByteArray bytes = ToAnsi(text);
  return Store(field, bytes.constData(), bytes.size());
}

bool WriteField(std::span<char16_t> field, QStringView text) {
  return Store(field, text.utf16(), text.size());
}

QString ReadPathField(std::span<const char> field) {
  return QFile::decodeName(QByteArray(field.data(), TextLength(field)));
}

bool WritePathField(std::span<char> field, const QString& path) {
  const QByteArray bytes = QFile::encodeName(path);
  return bytes.size() < std::ssize(field) && Store(field, bytes.constData(), bytes.size());
}

}  // namespace qelora::platform
