#include "analysis/eventtrigger/changes.h"

#include "platform/numbers.h"

namespace qelora::eventtrigger {

QStringList DescribeChanges(const Settings& before, const Settings& now) {
  QStringList entries;
  if (now.components != before.components) entries << QString("Переходим на сигнал %1D").arg(now.components);
  for (int c = 0; c < now.components; ++c) {
    if (now.channels[c] == before.channels[c]) continue;
    const QString letter = now.IsVector() ? QString(" ") + "XYZ"[c] : QString();
    entries << "Новый канал для сигнала" + letter + " = " + QString::number(now.channels[c]);
  }

  const auto number = [&](float old_value, float value, QStringView format) {
    if (value != old_value) entries << platform::FormatNumber(format, value);
  };
  number(before.band.low_hz, now.band.low_hz, u"Новая частота среза ФВЧ = %.2f");
  number(before.band.high_hz, now.band.high_hz, u"Новая частота среза ФНЧ = %.2f");
  number(before.windows.long_s, now.windows.long_s, u"Новое значение длительности LTA = %.4f");
  number(before.windows.short_s, now.windows.short_s, u"Новое значение длительности STA = %.4f");
  number(before.threshold, now.threshold, u"Новое значение порога детектирования%.4f");

  const auto toggle = [&](std::uint8_t Settings::*is_on, const char* on, const char* off) {
    if (now.*is_on != before.*is_on) entries << (now.*is_on ? on : off);
  };
  toggle(&Settings::publishes, "Начинаем использование виртуального канала",
         "Прекращаем использование виртуального канала");
  toggle(&Settings::saves_events, "Начинаем использование файлов DTU", "Прекращаем использование файлов DTU");
  toggle(&Settings::keeps_log, "Разрешаем запись сообщений в log-файл", "Запрещаем запись сообщений в log-файл");
  return entries;
}

}  // namespace qelora::eventtrigger
