#include "measurements/vibgauge/settings.h"

#include <algorithm>
#include <limits>
#include <span>

#include "measurements/common/rounding.h"

namespace qelora::vibgauge {
namespace {

constexpr int kLongestHoldSeconds = 100;

/// The switches, with what the journal calls them.
constexpr struct {
  std::int32_t Settings::*field;
  const char* name;
} kSwitches[] = {
    {&Settings::threshold_control, "пороговый контроль"},
    {&Settings::dry_contact, "сухой контакт"},
    {&Settings::contact_channel, "передачу данных в виртуальный канал сухого контакта"},
    {&Settings::digital_output, "цифровой бит сухого контакта"},
};

void ValidateThresholds(Settings& settings, const frame::ChannelInfo& channel) {
  PerQuantity<float> limits;
  limits.fill(std::numeric_limits<float>::max());
  // A record passes, and its full scale with it, which a result of it may still have.
  if (CarriesAcceleration(channel) && !channel.from_record && !channel.is_result) limits = ThresholdLimits(channel);
  for (int i = 0; i < kQuantities; ++i) frame::Limit(settings.thresholds[i], 0, limits[i]);
}

/// The module stays while it is gone: an alarm must not turn to another module's line by itself.
void ValidateOutput(Settings& settings, std::span<const std::int32_t> modules) {
  frame::Limit(settings.output_bit, 0, kOutputBits - 1);
  frame::Limit(settings.output_module, 0, std::max<int>(std::ssize(modules) - 1, 0));
  if (modules.empty() || modules[settings.output_module] == settings.output_serial) return;
  if (settings.output_serial == 0) {
    settings.output_serial = modules[settings.output_module];
  } else if (const auto moved = std::ranges::find(modules, settings.output_serial); moved != modules.end()) {
    settings.output_module = static_cast<int>(moved - modules.begin());
  }
}

}  // namespace

void Validate(Settings& settings, const Surroundings& around) {
  const std::vector<int> listed = ListAccelerationChannels(around.channels);
  const auto position = std::ranges::find(listed, settings.channel);
  settings.list_position = position == listed.end() ? 0 : position - listed.begin();
  frame::Limit(settings.band, 0, kBands.size() - 1);
  frame::Limit(settings.averaging, Averaging::kFast, Averaging::kVerySlow);
  if (settings.value_kind < ValueKind::kPeak || settings.value_kind > ValueKind::kAmplitude) {
    settings.value_kind = around.working.value_kind;
  }
  ValidateThresholds(settings, around.channels[settings.channel]);
  for (const auto& [field, name] : kSwitches) {
    if (settings.*field != 0 && settings.*field != 1) settings.*field = around.working.*field;
  }
  frame::Limit(settings.hold_seconds, 1, kLongestHoldSeconds);
  ValidateOutput(settings, around.modules);
}

QStringList DescribeChanges(const Settings& before, const Settings& after) {
  QStringList lines;
  const auto describe_number = [&](std::int32_t Settings::*field, const QString& text) {
    if (after.*field != before.*field) lines << text.arg(after.*field);
  };
  describe_number(&Settings::band, "Переходим на полосовой фильтр № %1");
  if (after.value_kind != before.value_kind) {
    constexpr const char* kKinds[] = {"пика", "СКЗ", "амплитуды"};
    lines << QString("Переходим на значения ") + kKinds[static_cast<int>(after.value_kind)];
  }
  for (int i = 0; i < kQuantities; ++i) {
    constexpr PerQuantity<const char*> kNames{"ускорению", "скорости", "перемещению"};
    if (after.thresholds[i] == before.thresholds[i]) continue;
    lines << QString("Новое значение порога по %1 = ").arg(kNames[i]) +
                 measurements::RoundedText(after.thresholds[i], kThresholdDecimals);
  }
  for (const auto& [field, name] : kSwitches) {
    if (after.*field != before.*field) lines << QString(after.*field ? "Разрешаем " : "Запрещаем ") + name;
  }
  describe_number(&Settings::hold_seconds, "Новая длительность удержания события = %1 сек");
  describe_number(&Settings::output_module, "Новый модуль для цифрового выхода = %1");
  describe_number(&Settings::output_bit, "Новый бит для цифрового выхода = %1");
  return lines;
}

}  // namespace qelora::vibgauge
