#include "analysis/modalscope/result_files.h"

#include <cmath>
#include <functional>

#include "analysis/modalscope/units.h"
#include "platform/decimal_text.h"
#include "platform/files.h"
#include "platform/numbers.h"

namespace qelora::modalscope {
namespace {

using platform::FormatNumbers;

/// `gap` stands between the names of the channels.
QString HeadLines(const QString& title, const Source& source, const QString& gap, const QString& details) {
  const QString names = source.channels[kMeasured].Title() + gap + '(' + source.channels[kReference].Title() + ')';
  return frame::HeaderLines({.title = title, .channel = names, .comment = source.comment, .details = details});
}

QString IntervalHead(const QString& title, const Source& source) {
  return HeadLines(title, source, "", platform::FormatNumber(u"Временной интервал : %f", source.interval_s) + kSeconds);
}

QString CaptionLine(const QStringList& captions) {
  return frame::ColumnLine(captions) + '\n';
}

QString Table(const std::function<double(std::size_t)>& x_at, std::span<const float> first,
              std::span<const float> second) {
  QString text;
  for (std::size_t i = 0; i < first.size(); ++i) {
    text += platform::FormatNumber(u"%f\t", x_at(i)) + platform::DecimalText(first[i]) + '\t' +
            platform::DecimalText(second[i]) + '\n';
  }
  return text;
}

}  // namespace

frame::ResultDialog DialogFor(const QString& prefix, const QString& title) {
  return {.prefix = prefix, .title = title};
}

bool WriteResultFile(const QString& path, const QString& text) {
  return platform::WriteTextFile(path, text, platform::TextEncoding::kUtf8);
}

QString ResultsTableText(const Source& source, const QString& list) {
  return IntervalHead("Результаты модального анализа", source) + list;
}

QString JournalText(const Source& source, const QString& list) {
  return IntervalHead("Журнал модального анализа", source) + list;
}

QString ResonancesText(const Source& source, const Pair<QString>& lists) {
  constexpr int kRuleLength = 63;
  return IntervalHead("Резонансные частоты и добротности модального анализа", source) + lists[kReference] +
         QString(kRuleLength, '_') + "\n\n" + lists[kMeasured];
}

QString WaveformText(const Source& source, const Signals& capture) {
  const auto& [reference, measured] = source.channels;
  const double middle = capture.samples[kReference].size() / 2.0;
  return IntervalHead(kProgram.title, source) + CaptionLine({"Время", reference.name, measured.name}) +
         CaptionLine({kSeconds, reference.unit, measured.unit}) +
         Table([&](std::size_t i) { return (i - middle) / capture.rate_hz; }, capture.samples[kReference],
               capture.samples[kMeasured]);
}

QString SpectraText(const Source& source, const Analysis& analysis, bool in_decibels) {
  Pair<std::vector<float>> levels = analysis.spectra;
  QStringList units{"Частота"};
  for (const Side side : kSides) {
    units << (in_decibels ? "дБ" : source.channels[side].unit);
    if (!in_decibels) continue;
    for (float& level : levels[side]) level = 20 * std::log10(level / source.channels[side].reference);
  }

  const std::size_t count = levels[kReference].size();
  const auto& natural = analysis.natural_frequencies_hz;
  const auto frequency_at = [&](std::size_t i) { return natural ? (*natural)[i] : analysis.rate_hz / 2 * i / count; };
  const double lowest_hz = count == 0 ? 0 : frequency_at(natural ? 0 : 1);
  const double highest_hz = count == 0 ? 0 : frequency_at(natural ? count - 1 : count);
  return HeadLines("Спектр удара (модальный анализ)", source, " ",
                   FormatNumbers(u"Диапазон частот - %7.2f - %7.2f Гц", {lowest_hz, highest_hz})) +
         CaptionLine({"Частота", source.channels[kReference].name, source.channels[kMeasured].name}) +
         CaptionLine(units) + Table(frequency_at, levels[kReference], levels[kMeasured]);
}

QString ResponseText(const Source& source, double rate_hz, const FrequencyResponse& response) {
  const double step_hz = rate_hz / 2 / response.amplitudes.size();
  const QString& name = source.channels[kReference].name;
  return HeadLines("Амплитудно-фазовая частотоная характеристика (модальный анализ)", source, " ",
                   FormatNumbers(u"Диапазон частот - от %7.2f до %7.2f Гц", {step_hz, rate_hz / 2})) +
         CaptionLine({"Частота", name, name}) + CaptionLine({"Частота", " ", "град."}) +
         Table([=](std::size_t i) { return i * step_hz; }, response.amplitudes, response.phases_degrees);
}

}  // namespace qelora::modalscope
