#include "automation/Filtration/units.h"

#include <algorithm>
#include <initializer_list>

namespace qelora::filtration {
namespace {

using frame::ChannelDescription;

constexpr float kMillimetresPerMetre = 1000;
/// Levels only bound the signal, so here g is a round number.
constexpr float kLevelMillimetresPerG = 10'000;
constexpr float kVelocityReference = 5e-5f;
constexpr float kDisplacementReference = 0.001f;

/// Replaces the first occurrence; false when there is none.
bool ReplaceFirst(QString& unit, const QString& part, const QString& replacement = {}) {
  const qsizetype place = unit.indexOf(part);
  if (place >= 0) unit.replace(place, part.size(), replacement);
  return place >= 0;
}

void MapReference(ChannelDescription& channel, std::initializer_list<float> known, float replacement) {
  if (std::ranges::find(known, channel.reference) != known.end()) channel.reference = replacement;
}

void ChangeUnit(ChannelDescription& channel, const QString& unit, float level_factor) {
  channel.unit = unit;
  channel.max_level *= level_factor;
  channel.min_level *= level_factor;
}

UnitClass IntegrateOnce(ChannelDescription& channel) {
  channel.min_level /= channel.rate_hz;
  if (channel.unit == "g") {
    ChangeUnit(channel, "мм/с", kLevelMillimetresPerG);
    MapReference(channel, {3e-5f, 1e-7f}, kVelocityReference);
    return UnitClass::kGToMillimetres;
  }
  if (channel.unit == "м/с^2") {
    ChangeUnit(channel, "мм/с", kMillimetresPerMetre);
    MapReference(channel, {0.0003f, 1e-6f}, kVelocityReference);
    return UnitClass::kMetresToMillimetres;
  }
  if (channel.unit == "м/с") {
    ChangeUnit(channel, "мм", kMillimetresPerMetre);
    MapReference(channel, {5e-8f}, kDisplacementReference);
    return UnitClass::kMetresToMillimetres;
  }
  if (ReplaceFirst(channel.unit, "/с^2", "/с")) {
    MapReference(channel, {0.3f}, kVelocityReference);
  } else if (ReplaceFirst(channel.unit, "/с")) {
    MapReference(channel, {5e-8f}, 1e-6f);
    MapReference(channel, {kVelocityReference}, kDisplacementReference);
  } else {
    channel.unit += "*с";
  }
  return UnitClass::kPlain;
}

UnitClass IntegrateTwice(ChannelDescription& channel) {
  channel.min_level /= channel.rate_hz * channel.rate_hz;
  if (channel.unit == "g") {
    ChangeUnit(channel, "мм", kLevelMillimetresPerG);
    MapReference(channel, {3e-5f, 1e-7f}, kDisplacementReference);
    return UnitClass::kGToMillimetres;
  }
  if (channel.unit == "м/с^2") {
    channel.unit = "мм";
    MapReference(channel, {0.0003f, 1e-6f}, kDisplacementReference);
    return UnitClass::kMetresToMillimetres;
  }
  if (!ReplaceFirst(channel.unit, "/с^2")) channel.unit += ReplaceFirst(channel.unit, "/с") ? "*с" : "*с^2";
  return UnitClass::kPlain;
}

}  // namespace

Product ApplyUnitRules(Mode mode, const ChannelDescription& source) {
  Product product{source};
  ChannelDescription& channel = product.description;
  switch (mode) {
    case Mode::kDoubleDifferentiation:
      channel.max_level *= channel.rate_hz * channel.rate_hz;
      if (!ReplaceFirst(channel.unit, "*с^2")) channel.unit += ReplaceFirst(channel.unit, "*с") ? "/с" : "/с^2";
      break;
    case Mode::kDifferentiation:
      channel.max_level *= channel.rate_hz;
      if (!ReplaceFirst(channel.unit, "*с^2", "*с") && !ReplaceFirst(channel.unit, "*с")) channel.unit += "/с";
      break;
    case Mode::kLinear:
      break;
    case Mode::kIntegration:
      product.unit_class = IntegrateOnce(channel);
      break;
    case Mode::kDoubleIntegration:
      product.unit_class = IntegrateTwice(channel);
      break;
  }
  return product;
}

}  // namespace qelora::filtration
