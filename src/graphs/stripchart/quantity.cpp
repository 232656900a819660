#include "graphs/stripchart/quantity.h"

#include "platform/numbers.h"

namespace qelora::stripchart {
namespace {

struct KindTexts {
  const char* long_label;
  const char* short_label;
  const char* own_unit = nullptr;
};

constexpr KindTexts kKindTexts[kKinds] = {
    {"СКЗ (лин.)", "скз"},
    {"Ампл (лин.)", "амп"},
    {"Пик (лин.)", "пик"},
    {"Размах (лин.)", "размах"},
    {"Постоянное (лин.)", "пст"},
    {"СКЗ (лог., дБ)", "скз"},
    {"Ампл (лог., дБ)", "амп"},
    {"Пик (лог., дБ)", "пик"},
    {"Размах (лог., дБ)", "размах"},
    {"Постоянное (лог., дБ)", "пст"},
    {"Частота (Гц)", "частота", "Гц"},
    {"Обороты (об/мин)", "обороты", "об/мин"},
    {"Фаза %7.2fГц", "фаза %7.2fГц", "Град"},
};

const KindTexts& TextsOf(Kind kind) {
  return kKindTexts[static_cast<int>(kind)];
}

}  // namespace

QString LongLabel(Kind kind, double reference_hz) {
  return platform::FormatNumber(QString(TextsOf(kind).long_label), reference_hz);
}

QString ShortLabel(Kind kind, double reference_hz) {
  return platform::FormatNumber(QString(TextsOf(kind).short_label), reference_hz);
}

QString ShownUnit(Kind kind, const QString& channel_unit) {
  return IsInDecibels(kind) ? "дБ" : FiledUnit(kind, channel_unit);
}

QString FiledUnit(Kind kind, const QString& channel_unit) {
  return TextsOf(kind).own_unit ? TextsOf(kind).own_unit : channel_unit;
}

}  // namespace qelora::stripchart
