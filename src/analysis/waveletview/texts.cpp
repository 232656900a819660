#include "analysis/waveletview/texts.h"

#include "platform/numbers.h"

namespace qelora::waveletview {

using platform::FormatNumber;

QStringList ChangeNotes(const Choice& before, const Choice& after) {
  QStringList notes;
  if (after.channel.rate_hz != before.channel.rate_hz) {
    notes << FormatNumber(u"Новая частота дискретизации - %.2f Гц", after.channel.rate_hz);
  }
  if (after.channel.Ref() != before.channel.Ref()) notes << "Новый канал - " + after.channel.name;
  if (after.settings.wavelet != before.settings.wavelet) {
    notes << "Новый тип материнского вейвлета - " + WaveletText(after.settings.wavelet);
  }
  if (after.settings.levels != before.settings.levels) {
    notes << "Новый уровень разложения - " + QString::number(after.settings.levels);
  }
  return notes;
}

QStringList FileComments(const Choice& choice) {
  const auto& [settings, channel] = choice;
  return {
      "Коэффициенты быстрого дискретного вейвлет-преобразования",
      "Пакетный алгоритм разложения",
      "Входной канал - " + channel.name,
      "Тип материнского вейвлета - " + WaveletText(settings.wavelet),
      QString("Уровень разложения - %1, количество частотных полос - %2").arg(settings.levels).arg(settings.Bands()),
      FormatNumber(u"Частота дискретизации - %.2f Гц", channel.rate_hz),
      FormatNumber(u"Интервал между строками - %.4f сек", settings.Bands() / double{channel.rate_hz}),
      FormatNumber(u"Временной интервал - %.4f сек", settings.span_s)};
}

}  // namespace qelora::waveletview
