#include "sync/clockview/channel_facts.h"

namespace qelora::clockview {

QStringList ChannelFacts(const dataport::CDataportCtrl& port, int channel) {
  const QStringList kinds{"АЦП",
                          "ЦАП",
                          "виртуальный",
                          "цифровой",
                          "откл. канал АЦП",
                          "канал откл. АЦП",
                          "интел. датчик",
                          "откл. интел. датчик",
                          "высокоск. датчик"};
  const QString kind = kinds.value(port.GetStatus(channel));
  QString unit = port.Conversion(channel);
  if (unit.contains('*') || unit.contains('/')) unit = '(' + unit + ')';
  const auto number = [](double value) { return QString::number(value, 'f'); };
  const auto unless_zero = [&](double value, const QString& tail) {
    return value == 0 ? "-" : QString(number(value) + tail);
  };
  return {"Канал " + port.Commentary(channel) + (kind.isEmpty() ? kind : QString(" (" + kind + ')')),
          "Частота дискретизации: " + number(port.Frequency(channel)) + " Гц",
          "Максимальный уровень: " + number(port.MaxLevel(channel)) + ' ' + unit,
          "Минимальный уровень: " + number(port.MinLevel(channel)) + ' ' + unit,
          "Опорное значение: " + number(port.Reference(channel)),
          "Смещение пост. составляющей: " + unless_zero(port.ShifLevel(channel), ' ' + unit),
          "Чувствительность: " + unless_zero(port.Sense(channel), " В/" + unit)};
}

}  // namespace qelora::clockview
