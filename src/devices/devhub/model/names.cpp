#include "devices/devhub/model/names.h"

#include "qxadc/device_type.h"

namespace qelora::devhub {

QString kind_name(int type) {
  using namespace qxadc;
  switch (type) {
    case 0 ... 3:
    case 8 ... kTypeKalda2:
    case kTypeKalda ... kTypeLirra:
      return "Анализатор";
    case 4 ... 7:
    case kTypeOltra ... 11:
    case kTypePavla ... kTypeQuenta:
      return "Модуль АЦП/ЦАП";
    case kTypeNerva:
      return "Виброметр/шумомер";
    case kTypeSorva:
      return "Осциллограф";
    case kTypeMossa:
      return "Сейсмостанция";
    default:
      return kUndefinedKind;
  }
}

QString model_name(std::uint32_t code) {
  static constexpr const char* kModels[] = {
      "UNKNOWN",    "Vinto-AH",        nullptr,        "Vinto-AA",   "Vinto-AD",           "Vinto-AM",
      "Vinto-AU",   "Vinto-AT",        "Vinto-AH",     "Vinto-AN",   "Vinto-AC",           "Vinto-AB",
      "Vinto-AN-S", "Vinto-AF",        "Vinto-AG",     "Vinto-AG-s", "Vinto-AG-g",         "Vinto-AJ",
      "Vinto-AE",   "QEL SIMPLE_UART", "Vinto-AK",     "Vinto-AQ",   "Vinto-AL",           "Vinto-AV",
      "Vinto-AO",   "Vinto-AW",        "Vinto-AN-RMS", "Vinto-AR",   "Vinto-AG-e (RS485)", "Vinto-AG-e (CAN)",
      "Vinto-AS-g", "Vinto-AX",        "Vinto-AP",     "Vinto-AY",   "Vinto-AY-r",         "Vinto-AS",
      "Vinto-AI-i", "Vinto-AI-v"};
  static_assert(std::size(kModels) == 38);
  return code < std::size(kModels) && kModels[code] ? kModels[code] : QString::number(code);
}

QString MacText(QByteArrayView bytes) {
  return bytes.toByteArray().toHex('-').toUpper();
}

}  // namespace qelora::devhub
