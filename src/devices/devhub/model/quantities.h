#pragma once

#include <QStringList>

/// The words for what describes a channel or a sensor, the same in every window.
namespace qelora::devhub {

inline constexpr char kNameCaption[] = "Название:";
inline constexpr char kUnitCaption[] = "Единица измерения:";
inline constexpr char kSenseCaption[] = "Чувствительность, В/ед.изм.:";
inline constexpr char kReferenceCaption[] = "Опорное значение:";
inline constexpr char kShiftCaption[] = "Смещение:";
inline constexpr char kAmplifyCaption[] = "КУ внешнего усилителя:";
inline constexpr char kSupplyCaption[] = "ICP";
inline constexpr char kCorrectionCaption[] = "Файл поправки";

struct Unit {
  const char* name;
  float reference;  ///< The usual level of 0 dB; 0 when it has none.
};

inline constexpr Unit kUnits[] = {{"g", 3e-5f},    {"мВ", 1e-3f},  {"В", 1e-6f},     {"мА", 0},      {"А", 0},
                                  {"Н", 0},        {"кН", 0},      {"Па", 2e-5f},    {"кПа", 2e-8f}, {"МПа", 0},
                                  {"мм/с", 5e-5f}, {"м/с", 5e-8f}, {"м/с^2", 3e-4f}, {"атм", 0},     {"C", 0}};

inline QStringList UnitNames() {
  QStringList names;
  for (const Unit& unit : kUnits) names << unit.name;
  return names;
}

/// By the mode of the sensor supply.
inline QStringList SupplyNames() {
  return {"Нет", "ПУ", "ICP"};
}

inline QString SupplyName(int mode) {
  return SupplyNames().value(mode, SupplyNames().first());
}

}  // namespace qelora::devhub
