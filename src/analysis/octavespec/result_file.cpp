#include "analysis/octavespec/result_file.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "analysis/common/spectrum_table.h"
#include "analysis/common/units.h"
#include "frame/result_file.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::octavespec {
namespace {

constexpr const char* kTitles[] = {"Долеоктавный - октавный спектр", "Долеоктавный - 1/3 - октавный спектр",
                                   "Долеоктавный - 1/12 - октавный спектр", "Долеоктавный - 1/24 - октавный спектр"};

constexpr char kDecibels[] = "%.2f";

/// Fixed point, with about three digits of the smallest value; whole numbers when that is not positive.
QString FormatFor(double smallest) {
  const int decimals = smallest > 0 ? std::max(0, 2 - static_cast<int>(std::log10(smallest))) : 0;
  return "%." + QString::number(decimals) + 'f';
}

/// The channel's smallest step as a level in the highest band, which integration lowers the most.
double SmallestLevel(const ResultTable& table) {
  const double step = table.channel.min_level;
  const int derivatives = analysis::Derivatives(table.settings.integration);
  if (derivatives >= 0) return step;
  const analysis::Unit unit =
      analysis::DeriveUnit(table.channel.unit, table.channel.reference, table.settings.integration);
  return step * std::min(1.0, std::sqrt(unit.power_scale) *
                                  std::pow(2 * std::numbers::pi * table.frequencies_hz.back(), derivatives));
}

QString IntegralLine(const ResultTable& table) {
  const QString format = kDecibels;
  // The file has a Cyrillic letter for weighting A, and Latin ones for the others.
  const Weighting weighting = OfWeightedLevel(table.settings.weighting);
  const QString letter = weighting == Weighting::kA ? QString("А") : QString(LetterOf(weighting));
  return platform::FormatNumbers("Интегральный уровень " + format + "\tуровень с коррекцией " + letter + ' ' + format,
                                 {table.result.total_db, table.result.weighted_db});
}

}  // namespace

bool WriteResultTable(const QString& path, const ResultTable& table) {
  const QString level_format = table.settings.InDecibels() ? kDecibels : FormatFor(SmallestLevel(table));
  const QString frequency_format = FormatFor(table.frequencies_hz.front());
  const QString range =
      platform::FormatNumbers("Частотный диапазон - от " + frequency_format + "Гц до " + frequency_format + "Гц",
                              {table.frequencies_hz.front(), analysis::kUsableBand * table.channel.rate_hz});

  formats::DtuWriter file;
  file.AddLine(frame::HeaderLines({.title = kTitles[static_cast<int>(table.settings.fraction)],
                                   .channel = table.channel.Title(),
                                   .comment = platform::ReadField(table.settings.comment),
                                   .details = range}) +
               IntegralLine(table));
  analysis::AddSpectrumTable(file, {.frequencies_hz = table.frequencies_hz,
                                    .levels = table.result.levels,
                                    .held = table.result.held,
                                    .norm = table.norm,
                                    .unit = table.level_unit,
                                    .frequency_format = frequency_format,
                                    .level_format = level_format});
  return file.Save(path);
}

}  // namespace qelora::octavespec
