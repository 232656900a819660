#include "measurements/rpmgauge/settings.h"

#include <algorithm>
#include <cmath>

namespace qelora::rpmgauge {
namespace {

void ValidateGears(Settings& settings) {
  constexpr int kMostTeeth = 199;
  double driving = 1;
  double driven = 1;
  for (GearPair& pair : settings.gears) {
    frame::Limit(pair.driving_teeth, 1, kMostTeeth);
    frame::Limit(pair.driven_teeth, 1, kMostTeeth);
    driving *= pair.driving_teeth;
    driven *= pair.driven_teeth;
  }
  settings.ratio = driving / driven;
}

void ValidateThresholds(Settings& settings, const Settings& working, float max_level) {
  const float limit = 0.33f * max_level;
  float& upper = settings.upper_threshold;
  float& lower = settings.lower_threshold;
  if (std::isnan(upper)) upper = 0;
  if (std::isnan(lower)) lower = 0;
  if (upper != working.upper_threshold) upper = std::max(std::min(upper, limit), lower);
  if (lower != working.lower_threshold) lower = std::min(std::max(lower, -limit), upper);
}

}  // namespace

void Validate(Settings& settings, const Settings& working, const frame::ChannelList& channels) {
  ValidateGears(settings);
  ValidateThresholds(settings, working, channels[settings.channel].max_level);
  frame::Limit(settings.auto_threshold, 0, 1);
  if (std::ranges::count(kMultipliers, settings.multiplier) == 0) settings.multiplier = kDefaultMultiplier;
  if (settings.units != Units::kPerMinute) settings.units = Units::kPerSecond;
  settings.count_channel = settings.count_channel != 0;
}

QStringList DescribeChanges(const Settings& before, const Settings& after, const frame::ChannelList& channels) {
  QStringList lines;
  for (const auto& [gear, teeth] :
       {std::pair{"ведущей", &GearPair::driving_teeth}, std::pair{"ведомой", &GearPair::driven_teeth}}) {
    constexpr const char* kPairs[kGearPairs] = {"первой", "второй", "третьей"};
    for (int pair = 0; pair < kGearPairs; ++pair) {
      if (after.gears[pair].*teeth == before.gears[pair].*teeth) continue;
      lines << QString::asprintf("Новое значение кол-ва зубьев %s шестерни %s пары = %d", gear, kPairs[pair],
                                 after.gears[pair].*teeth);
    }
  }
  if (after.upper_threshold != before.upper_threshold) {
    lines << QString::asprintf("Новое значение верхнего порога = %.4f", after.upper_threshold);
  }
  if (after.lower_threshold != before.lower_threshold) {
    lines << QString::asprintf("Новое значение нижнего порога = %.4f", after.lower_threshold);
  }
  if (after.auto_threshold != before.auto_threshold) {
    lines << (after.auto_threshold ? "Установлен переключатель Авто порог" : "Сброшен переключатель Авто порог");
  }
  if (after.multiplier != before.multiplier) {
    lines << QString::asprintf("Новое значение множителя = %d", after.multiplier);
  }
  if (after.channel != before.channel) lines << "Новый канал - " + channels[after.channel].name;
  return lines;
}

}  // namespace qelora::rpmgauge
