#include "devices/devhub/card/fat_name.h"

#include <algorithm>
#include <bit>
#include <span>

#include "devices/devhub/card/fat_result.h"

namespace qelora::devhub::card {
namespace {

constexpr int kLongestName = 255;
constexpr int kStemBytes = 8;
constexpr std::uint8_t kLowerCaseStem = 0x08;
constexpr std::uint8_t kLowerCaseExtension = 0x10;
constexpr int kFirstNonAscii = 0x80;
/// Later attempts take their number from the name, so that a directory of like names needs few of them.
constexpr int kCountedAttempts = 5;

/// Code page 437 from `kFirstNonAscii` up.
constexpr QStringView kUpperCodePage =
    u"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
    u"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0";
static_assert(kUpperCodePage.size() == 128);

/// What became of the stem or the extension.
struct ShortPart {
  bool is_lossy = false;
  bool is_ascii = true;
  bool has_lower = false;
  bool has_upper = false;

  bool NeedsLongEntries() const { return is_lossy || !is_ascii || (has_lower && has_upper); }
};

/// 0 for a character that a short name cannot hold.
char ShortCharacter(QChar letter) {
  if (letter.unicode() < kFirstNonAscii)
    return QStringView(u"+,;=[]").contains(letter) ? 0 : letter.toUpper().toLatin1();
  qsizetype place = kUpperCodePage.indexOf(letter.toUpper());
  if (place < 0) place = kUpperCodePage.indexOf(letter);
  return static_cast<char>(place < 0 ? 0 : kFirstNonAscii + place);
}

ShortPart Shorten(QString text, std::span<char> room) {
  const qsizetype whole_size = text.size();
  text.remove(' ').remove('.').truncate(std::ssize(room));
  ShortPart part{.is_lossy = text.size() < whole_size};
  std::ranges::fill(room, ' ');
  for (auto place = room.begin(); const QChar letter : std::as_const(text)) {
    const char converted = ShortCharacter(letter);
    *place++ = converted != 0 ? converted : '_';
    part.is_lossy |= converted == 0;
    part.is_ascii &= letter.unicode() < kFirstNonAscii;
    part.has_lower |= letter.isLower();
    part.has_upper |= letter.isUpper();
  }
  return part;
}

}  // namespace

FatName::FatName(const QString& text) : long_name(text) {
  while (long_name.endsWith(' ') || long_name.endsWith('.')) long_name.chop(1);
  const auto is_forbidden = [](QChar letter) { return QStringView(u"\"*:<>?|\x7F").contains(letter); };
  if (long_name.isEmpty() || long_name.size() > kLongestName || std::ranges::any_of(long_name, is_forbidden)) {
    throw FatResult::kInvalidName;
  }

  // Dots at the start begin no extension.
  const auto first_letter =
      std::ranges::find_if(long_name, [](QChar letter) { return letter != ' ' && letter != '.'; });
  qsizetype dot = long_name.lastIndexOf('.');
  if (dot < first_letter - long_name.begin()) dot = long_name.size();
  const ShortPart stem = Shorten(long_name.left(dot), std::span(short_name).first(kStemBytes));
  const ShortPart extension = Shorten(long_name.mid(dot + 1), std::span(short_name).subspan(kStemBytes));
  is_lossy = stem.is_lossy || extension.is_lossy;
  needs_long_entries = stem.NeedsLongEntries() || extension.NeedsLongEntries();
  if (needs_long_entries) return;
  case_flags = (stem.has_lower ? kLowerCaseStem : 0) | (extension.has_lower ? kLowerCaseExtension : 0);
}

ShortName FatName::Numbered(int attempt) const {
  auto number = static_cast<std::uint16_t>(attempt);
  if (attempt > kCountedAttempts) {
    for (const QChar letter : long_name) number = std::rotr(number, 1) + letter.unicode();
  }
  const QByteArray tail = '~' + QByteArray::number(number, 16).toUpper();
  ShortName name = short_name;
  std::ranges::copy(tail, std::find(name.begin(), name.begin() + kStemBytes - tail.size(), ' '));
  return name;
}

std::uint8_t ShortNameChecksum(const ShortName& name) {
  std::uint8_t sum = 0;
  for (const char byte : name) sum = std::rotr(sum, 1) + byte;
  return sum;
}

}  // namespace qelora::devhub::card
