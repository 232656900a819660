#include "generators/sweepshake/band_table.h"

#include <QRegularExpression>
#include <algorithm>
#include <cmath>

#include "generators/common/control/motion.h"
#include "platform/numbers.h"

namespace qelora::sweepshake {
namespace {

using platform::FormatNumber;

constexpr int kBandColumns = kFirstLimitColumn + kLimitsFromTop.size();
constexpr double kLargestEntry = 1e6;
constexpr double kSmallestEntry = 1e-6;
constexpr double kShortestIntervalS = 0.1;
constexpr double kWidestLimitDb = 120;

/// A typed number, with the reason for its last correction.
struct Entry {
  Entry& AtLeast(double least, const QString& reason) { return value < least ? *this = {least, reason} : *this; }
  Entry& AtMost(double most, const QString& reason) { return value > most ? *this = {most, reason} : *this; }

  double value;
  QString message = {};
};

/// What an interval covers, in the unit of its speed times seconds.
double Stretch(const SweepProfileBand& first, const SweepProfileBand& last) {
  if (last.frequency_law == FrequencyLaw::kLinear) return std::abs(last.frequency_hz - first.frequency_hz);
  return 60 * std::abs(std::log2(last.frequency_hz / first.frequency_hz));
}

QStringList PointRow(const SweepProfileBand& band, std::size_t number) {
  QStringList row(kBandColumns);
  row[kNumberColumn] = QString::number(number);
  row[kFrequencyColumn] = FormatNumber(u"%0.5g", band.frequency_hz);
  row[kAccelerationColumn] = FormatNumber(u"%0.5g", band.amplitude_g);
  row[kVelocityColumn] = FormatNumber(u"%0.3g", shaker::SineVelocityMS(band.amplitude_g, band.frequency_hz));
  row[kDisplacementColumn] = FormatNumber(u"%0.3g", shaker::SineDisplacementMm(band.amplitude_g, band.frequency_hz));
  for (int column = kFirstLimitColumn; const auto limit : kLimitsFromTop) {
    row[column++] = FormatNumber(u"%0.3g", band.limits.*limit);
  }
  return row;
}

QStringList IntervalRow(const SweepProfileBand& first, const SweepProfileBand& last) {
  QStringList row(kBandColumns);
  row[kLawColumn] = QStringList{"Лин", "Лог"}.value(static_cast<int>(last.level_law), "Пост.");
  row[kDurationColumn] = FormatNumber(u"%g", last.duration_s);
  row[kSpeedColumn] = FormatNumber(last.frequency_law == FrequencyLaw::kLinear ? u"%0.4g  Гц/с" : u"%0.4g  окт./мин",
                                   Stretch(first, last) / last.duration_s);
  return row;
}

void SetAmplitude(SweepProfileBand& band, Quantity given, double amplitude_g) {
  band.given = given;
  band.amplitude_g = amplitude_g;
}

void EditPoint(SweepProfileBand& band, int column, Entry& entry, const shaker::SHAKERINFO& shaker) {
  switch (column) {
    case kFrequencyColumn:
      entry.AtLeast(0, kFrequencyNotPositive).AtMost(kLargestEntry, "Предельное значение частоты 10^6 Гц");
      entry.AtLeast(shaker.min_frequency_hz, shaker::MinFrequencyMessage(shaker));
      band.frequency_hz = entry.AtMost(shaker.max_frequency_hz, shaker::MaxFrequencyMessage(shaker)).value;
      return;
    case kAccelerationColumn:
      entry.AtLeast(0, kAccelerationNotPositive).AtMost(kLargestEntry, "Предельное значение виброускорения 10^6 g");
      entry.AtMost(shaker.acceleration_g, shaker::AccelerationMessage(shaker));
      return SetAmplitude(band, Quantity::kAcceleration, entry.value);
    case kVelocityColumn:
      entry.AtLeast(0, "Виброскорость должна быть больше 0");
      entry.AtMost(kLargestEntry, "Предельное значение виброскорости 10^6 мм/с");
      entry.AtMost(shaker.velocity_m_s, shaker::VelocityMessage(shaker));
      return SetAmplitude(band, Quantity::kVelocity, entry.value / shaker::SineVelocityMS(1, band.frequency_hz));
    case kDisplacementColumn:
      entry.AtLeast(0, "Виброперемещение должно быть больше 0");
      entry.AtMost(kLargestEntry, "Предельное значение виброперемещения 10^6 мм");
      entry.AtMost(shaker.SmallerDisplacementMm(), shaker::DisplacementMessage(shaker.SmallerDisplacementMm()));
      return SetAmplitude(band, Quantity::kDisplacement,
                          entry.value / shaker::SineDisplacementMm(1, band.frequency_hz));
    default:
      if (column < kFirstLimitColumn || column >= kBandColumns) return;
      const double sign = column < kFirstLimitColumn + 2 ? 1 : -1;
      band.limits.*kLimitsFromTop[column - kFirstLimitColumn] =
          sign * std::min(std::abs(entry.value), kWidestLimitDb) + 0.0;
  }
}

}  // namespace

std::vector<QStringList> BandRows(const Bands& bands) {
  std::vector<QStringList> rows;
  for (std::size_t index = 0; index < bands.size(); ++index) {
    if (index > 0) rows.push_back(IntervalRow(bands[index - 1], bands[index]));
    rows.push_back(PointRow(bands[index], index + 1));
  }
  return rows;
}

std::optional<double> ParseDuration(const QString& text) {
  // A unit may be cut short anywhere.
  static constexpr std::pair<const char*, double> kUnits[] = {{"секунда", 1}, {"секунды", 1},  {"минута", 60},
                                                              {"минуты", 60}, {"часа", 3600},  {"часов", 3600},
                                                              {"seconds", 1}, {"minutes", 60}, {"hours", 3600}};
  static const QRegularExpression kLastWord(R"(\p{L}+(?=\.?\s*$))");
  const QRegularExpressionMatch word = kLastWord.match(text);
  if (!word.hasMatch()) return platform::ParseNumber(text);
  const auto unit = std::ranges::find_if(
      kUnits, [&](const auto& known) { return QString(known.first).startsWith(word.capturedView()); });
  const std::optional<double> number = platform::ParseNumber(text.first(word.capturedStart()));
  return number && unit != std::end(kUnits) ? std::optional(*number * unit->second) : std::nullopt;
}

QString EditBandCell(Bands& bands, int row, int column, const QString& text, const shaker::SHAKERINFO& shaker) {
  const std::optional<double> number = column == kDurationColumn ? ParseDuration(text) : platform::ParseNumber(text);
  if (!number) return {};
  Entry entry{*number};
  SweepProfileBand& band = bands.at((row + 1) / 2);
  if (row % 2 == 0) {
    EditPoint(band, column, entry, shaker);
  } else if (column == kDurationColumn) {
    band.duration_s = entry.AtLeast(kShortestIntervalS, kIntervalTooShort).value;
  } else if (column == kSpeedColumn) {
    const SweepProfileBand& first = bands[row / 2];
    const double duration_s =
        Stretch(first, band) / entry.AtLeast(kSmallestEntry, "Скорость должна быть больше 0").value;
    const bool moves = std::abs(band.frequency_hz - first.frequency_hz) > kSmallestEntry;
    if (moves && std::isfinite(duration_s)) band.duration_s = duration_s;
  }
  return entry.message;
}

void SetIntervalLaw(Bands& bands, int row, bool is_logarithmic) {
  if (row % 2 != 1 || row / 2 + 1 >= std::ssize(bands)) return;
  SweepProfileBand& band = bands[row / 2 + 1];
  band.level_law = is_logarithmic ? LevelLaw::kExponential : LevelLaw::kLinear;
  band.frequency_law = is_logarithmic ? FrequencyLaw::kLogarithmic : FrequencyLaw::kLinear;
}

void AddBand(Bands& bands) {
  if (bands.empty()) {
    bands = {{.frequency_hz = 5}, {.frequency_hz = 100}};
  } else {
    bands.push_back({.frequency_hz = bands.back().frequency_hz});
  }
}

void InsertBand(Bands& bands, int row) {
  if (row < 0 || row >= 2 * (std::ssize(bands) - 1)) return AddBand(bands);
  const auto before = bands.begin() + (row - 1) / 2;
  SweepProfileBand band = *before;
  band.frequency_hz = (before[0].frequency_hz + before[1].frequency_hz) / 2;
  bands.insert(before + 1, band);
}

void DeleteBand(Bands& bands, int row) {
  if (bands.size() < 3) return bands.clear();
  bands.erase(row < 0 ? bands.end() - 1 : bands.begin() + row / 2);
}

}  // namespace qelora::sweepshake
