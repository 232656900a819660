#include "support/mutator/mutator.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

namespace qelora::test {
namespace {

enum class Damage { kBit, kByte, kInteger, kFloat, kDouble, kNumberText, kMark, kRemove, kRepeat, kCut, kCount };

constexpr int kMostDamages = 4;
constexpr int kLongestPiece = 40;
constexpr int kMostRepeats = 100;

constexpr std::int32_t kIntegers[] = {0, 1, 2, 3, -1, 255, 4000, 65'536, 1 << 30, INT32_MAX, INT32_MIN};
constexpr float kFloats[] = {-1, FLT_TRUE_MIN, FLT_MAX, -FLT_MAX, INFINITY, NAN};
constexpr double kDoubles[] = {0, -1, DBL_TRUE_MIN, 1e-300, 1e18, DBL_MAX, -DBL_MAX, INFINITY, NAN};
constexpr const char* kNumberTexts[] = {
    "",     "0",     "-1",   "0,5",   "2147483647", "-2147483648", "4294967296", "99999999999999999999",
    "3e38", "1e-40", "1e18", "1e308", "-1e308",     "1e-320",      "nan",        "inf"};
/// What means something to a parser, a decoder or a format string.
constexpr const char* kMarks[] = {"\n", "\r", "\t",  " ",  "\"", "<",       ">",        "&#0;",
                                  "/",  "%",  "../", "%s", "%n", "%99999f", "\xFF\xFE", "\xEF\xBB\xBF"};

/// Goes back to where a field of this type would begin.
template <typename Value>
void Overwrite(QByteArray& bytes, qsizetype at, Value value) {
  constexpr qsizetype kAlignment = 4;
  at -= at % kAlignment;
  std::copy_n(reinterpret_cast<const char*>(&value), std::min<qsizetype>(sizeof value, bytes.size() - at),
              bytes.begin() + at);
}

void ReplaceNextNumber(QByteArray& bytes, qsizetype at, const char* text) {
  const auto in_number = [&](qsizetype i) { return (bytes[i] >= '0' && bytes[i] <= '9') || bytes[i] == '.'; };
  while (at < bytes.size() && !in_number(at)) ++at;
  qsizetype end = at;
  while (end < bytes.size() && in_number(end)) ++end;
  while (at > 0 && in_number(at - 1)) --at;
  bytes.replace(at, end - at, text);
}

}  // namespace

QByteArray Mutator::Mutate(QByteArray bytes) {
  for (qsizetype left = 1 + Below(kMostDamages); left > 0 && !bytes.isEmpty(); --left) DamageOnce(bytes);
  // Without spare room behind it, the sanitizer notices a read past the end.
  bytes.squeeze();
  return bytes;
}

void Mutator::DamageOnce(QByteArray& bytes) {
  // Counts and sizes stand near the start, so that is hit more often.
  const qsizetype at = Below(Below(2) == 0 ? bytes.size() : 1 + Below(bytes.size()));
  const qsizetype length = 1 + Below(kLongestPiece);
  switch (static_cast<Damage>(Below(static_cast<int>(Damage::kCount)))) {
    case Damage::kBit:
      bytes[at] = static_cast<char>(bytes[at] ^ (1 << Below(8)));
      break;
    case Damage::kByte:
      bytes[at] = static_cast<char>(random_());
      break;
    case Damage::kInteger:
      return Overwrite(bytes, at, OneOf(kIntegers));
    case Damage::kFloat:
      return Overwrite(bytes, at, OneOf(kFloats));
    case Damage::kDouble:
      return Overwrite(bytes, at, OneOf(kDoubles));
    case Damage::kNumberText:
      return ReplaceNextNumber(bytes, at, OneOf(kNumberTexts));
    case Damage::kMark:
      bytes.insert(at, OneOf(kMarks));
      break;
    case Damage::kRemove:
      bytes.remove(at, length);
      break;
    case Damage::kRepeat:
      bytes.insert(at, bytes.mid(at, length).repeated(1 + Below(kMostRepeats)));
      break;
    case Damage::kCut:
    case Damage::kCount:
      bytes.truncate(at);
  }
}

}  // namespace qelora::test
