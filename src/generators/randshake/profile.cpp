#include "generators/randshake/profile.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "platform/numbers.h"

namespace qelora::randshake {
namespace {

constexpr int kMostAverages = 9999;

void RoundAs(QStringView format, double& value) {
  value = platform::ParseNumber(platform::FormatNumber(format, value)).value_or(0);
}

template <typename Row>
void EndTableAtFirstWithout(double Row::*field, std::vector<Row>& rows) {
  rows.erase(std::ranges::find_if(rows, [field](const Row& row) { return !(row.*field > 0); }), rows.end());
}

}  // namespace

std::array<int, 4> OfferedLines(double rate_hz) {
  const auto most = static_cast<int>(std::bit_floor(static_cast<unsigned>(rate_hz)));
  return {most / 8, most / 4, most / 2, most};
}

double LineSpacingHz(int lines, double rate_hz) {
  return rate_hz / 2 / lines;
}

int LeastAverages(int lines, double rate_hz) {
  return 4 + static_cast<int>(40 / LineSpacingHz(lines, rate_hz));
}

void FitToRate(RandomProfile& profile, double rate_hz) {
  const std::array offered = OfferedLines(rate_hz);
  if (std::ranges::count(offered, profile.lines) == 0) profile.lines = offered.front();
  profile.averages = std::clamp(profile.averages, LeastAverages(profile.lines, rate_hz), kMostAverages);
}

void TidyTables(RandomProfile& profile) {
  for (PSDPOINT& point : profile.points) {
    RoundAs(u"%g", point.frequency_hz);
    RoundAs(u"%e", point.density);
    RoundAs(u"%.1f", point.upper_db);
    RoundAs(u"%.1f", point.lower_db);
  }
  for (SINUSINFO& tone : profile.tones) {
    for (double* value : {&tone.first_hz, &tone.second_hz, &tone.amplitude_g, &tone.octaves_per_minute}) {
      RoundAs(u"%g", *value);
    }
  }
  for (STAGEINFO& stage : profile.stages) {
    RoundAs(u"%.1f", stage.duration_s);
    RoundAs(u"%.1f", stage.level_percent);
    stage.level_percent = std::clamp(stage.level_percent, 0.0, 100.0);
  }
  EndTableAtFirstWithout(&PSDPOINT::frequency_hz, profile.points);
  EndTableAtFirstWithout(&SINUSINFO::amplitude_g, profile.tones);
  std::erase_if(profile.stages, [](const STAGEINFO& stage) { return !(stage.duration_s > 0); });
}

double TotalTime(std::span<const STAGEINFO> stages) {
  double total_s = 0;
  for (const STAGEINFO& stage : stages) total_s += stage.duration_s;
  return total_s;
}

double LevelDecibels(double share) {
  return share > 0 ? 10 * std::log10(share) : kLeastLevelDb;
}

double LevelShare(double decibels) {
  return std::pow(10, decibels / 10);
}

std::optional<QString> CheckBreakpoints(const RandomProfile& profile) {
  const std::vector<PSDPOINT>& points = profile.points;
  if (points.size() < 2 || !(points[0].frequency_hz > 0) || !(points[1].frequency_hz > 0) ||
      std::abs(points[1].frequency_hz - points[0].frequency_hz) <= 0.1) {
    return "В профиле необходимо задать минимум две строки с разной частотой!";
  }
  if (std::ranges::adjacent_find(points, std::greater_equal(), &PSDPOINT::frequency_hz) != points.end()) {
    return "Частоты профиля должны возрастать от строки к строке!";
  }
  const double least = std::ranges::min(points, {}, &PSDPOINT::density).density;
  if (least < 0) return "Спектральная плотность не может быть отрицательной!";
  if (least == 0 && profile.is_logarithmic) return "При логарифмической развёртке плотность должна быть больше 0!";
  return std::nullopt;
}

}  // namespace qelora::randshake
