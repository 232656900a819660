#include "analysis/windows/window_files.h"

#include <functional>

#include "analysis/common/options.h"
#include "analysis/common/readout_texts.h"
#include "platform/decimal_text.h"
#include "platform/files.h"
#include "platform/numbers.h"

namespace qelora::analysis {
namespace {

using platform::FormatNumbers;

/// A .dtu file of one curve.
struct CurveFile {
  QString title;
  QString details;
  QString captions;
  QString x_unit;
  QString x_format = "%f";
  std::function<double(int point)> x_of;
};

QString Header(const SpectrumInfo& info, const QString& title, const QString& details) {
  return frame::HeaderLines(
      {.title = title, .channel = info.channel_title, .comment = info.comment, .details = details});
}

bool Write(const QString& path, const SpectrumInfo& info, const CurveFile& file, std::span<const float> levels) {
  QString text = Header(info, file.title, file.details) + file.captions + '\n' + file.x_unit + '\t' + info.unit + '\n';
  for (int point = 0; point < std::ssize(levels); ++point) {
    text += FormatNumbers(file.x_format, {file.x_of(point)}) + '\t' + platform::DecimalText(levels[point]) + '\n';
  }
  using platform::TextEncoding;
  return platform::WriteTextFile(path, text, info.HasBands() ? TextEncoding::kAnsi : TextEncoding::kUtf8);
}

std::function<double(int)> EvenSteps(double step) {
  return [step](int point) { return point * step; };
}

/// Formats the first line, the last, the step and the noise bandwidth of a narrow-band spectrum.
QString LineDetails(const SpectrumInfo& info, QStringView format) {
  return FormatNumbers(format, {info.LineStepHz(), info.rate_hz / 2, info.LineStepHz(), info.BandwidthOf(0)});
}

/// The range up to where the anti-aliasing filters begin.
QString UsableRange(const SpectrumInfo& info) {
  return FormatNumbers(u"Частотный диапазон - от %.2fГц до %.2fГц",
                       {info.HasBands() ? info.FrequencyOf(0) : info.LineStepHz(), kUsableBand * info.rate_hz});
}

QString SpectrogramTitle(const SpectrumInfo& info) {
  if (!info.HasBands()) return "Узкополосная спектрограмма";
  if (info.bands_per_octave <= 1) return "Долеоктавная - октавная спектрограмма";
  return QString("Долеоктавная - 1/%1 - октавная спектрограмма").arg(info.bands_per_octave);
}

// octavespec's titles have a Latin "no", which programs that read its files may look for.
CurveFile FrequencySectionFile(const SpectrumInfo& info) {
  return {
      .title = info.HasBands() ? "Спектрограмма - сечение no частоте" : "Спектрограмма - сечение по частоте",
      .details = info.HasBands() ? UsableRange(info) : LineDetails(info, u"Частотный диапазон - от %7.2fГц до %7.2fГц"),
      .captions = "Частота\tУровень",
      .x_unit = "Гц",
      .x_format = info.FrequencyOf(1) < 1 ? "%f" : "%6.2f",
      .x_of = [&info](int point) { return info.FrequencyOf(point); }};
}

CurveFile TimeSectionFile(const SpectrumInfo& info, double duration_s) {
  return {
      .title = info.HasBands() ? "Спектрограмма - сечение no времени" : "Спектрограмма - сечение по времени",
      .details = FormatNumbers(
          QString(info.HasBands() ? "Временной диапазон - %.2lf с" : "Временной диапазон - %7.2lf с"), {duration_s}),
      .captions = "Время\tУровень",
      .x_unit = "с",
      .x_format = "%6.3f",
      .x_of = EvenSteps(info.row_step_s)};
}

}  // namespace

frame::ResultDialog CurveDialog(const SpectrumInfo& info) {
  return {.prefix = info.HasBands() ? "octavespec" : "narrowspec"};
}

frame::ResultDialog SectionDialog(const SpectrumInfo& info, SectionAxis axis) {
  frame::ResultDialog dialog{.prefix = axis == SectionAxis::kTime ? "sech_time" : "sech_freq"};
  if (!info.HasBands()) dialog.filter = "Файлы результатов (.dtu) (*.dtu);;Все файлы (*)";
  return dialog;
}

frame::ResultDialog SpectrogramDialog(const SpectrumInfo& info) {
  frame::ResultDialog dialog = CurveDialog(info);
  dialog.extension = ".gru";
  dialog.filter = "Файл результатов (*.gru);;Все файлы (*)";
  return dialog;
}

QStringList SpectrogramComments(const SpectrumInfo& info, SpectrogramForm form) {
  const QString details = info.HasBands() || form == SpectrogramForm::kRelief
                              ? UsableRange(info)
                              : LineRangeText(info.LineStepHz(), info.rate_hz, info.BandwidthOf(0));
  const QString units = (info.decibels ? "Гц\tс\t" : "Гц\t\tс\t") + info.unit;
  return (Header(info, SpectrogramTitle(info), details) + "Частота\tВремя\tУровень\n" + units).split('\n');
}

bool WriteSection(const QString& path, const SpectrumInfo& info, SectionAxis axis, std::span<const float> levels) {
  const bool over_time = axis == SectionAxis::kTime;
  return Write(path, info,
               over_time ? TimeSectionFile(info, levels.size() * info.row_step_s) : FrequencySectionFile(info), levels);
}

bool WritePassThrough(const QString& path, const SpectrumInfo& info, int point, std::span<const float> levels) {
  CurveFile file{
      .title = "Проходная характеристика долеоктавного спектра",
      .details = FormatNumbers(u"Частота - %.2f\tПолоса - %.2f", {info.FrequencyOf(point), info.BandwidthOf(point)}),
      .captions = "Время\tУровень",
      .x_unit = "мин",
      .x_of = EvenSteps(info.row_step_s / 60)};
  if (!info.HasBands()) {
    file.title = "Проходная узкополосного спектра";
    file.details =
        LineDetails(info, u"Частотный диапазон - от %.3fГц до %.2fГц  Шаг по частоте - %.3fГц  Полоса анализа - %.3f");
    file.captions += '\t';
  }
  return Write(path, info, file, levels);
}

bool WriteCepstrum(const QString& path, const SpectrumInfo& spectrum, std::span<const float> levels) {
  SpectrumInfo info = spectrum;
  info.unit = info.decibel_unit;
  const QString details =
      LineDetails(info, u"Частотный диапазон - от %.3fГц до %.2fГц.  Шаг по частоте - %.3fГц.  Полоса анализа - %.3f");
  return Write(path, info,
               {.title = "Кепстр узкополосного спектра",
                .details = details,
                .captions = "Время\tУровень",
                .x_unit = "сек",
                .x_of = EvenSteps(CepstrumStep(info))},
               levels);
}

}  // namespace qelora::analysis
