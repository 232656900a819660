#include "analysis/common/units.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "analysis/common/level_scale.h"
#include "platform/numbers.h"

namespace qelora::analysis {
namespace {

constexpr double kMillimetresInMetre = 1000;
constexpr double kMillimetresPerSecondSquaredInG = 9807;
constexpr float kVelocityReference = 5e-5f;      // mm/s
constexpr float kDisplacementReference = 1e-3f;  // mm

/// Replaces the first `part` of the text. False when there is none.
bool Replace(QString& text, const QString& part, const QString& with = {}) {
  const qsizetype at = text.indexOf(part);
  if (at >= 0) text.replace(at, part.size(), with);
  return at >= 0;
}

/// `derived` when the reference is one of the standard ones, else the reference as it is.
float Carry(float reference, std::initializer_list<float> standard, float derived) {
  return std::ranges::count(standard, reference) > 0 ? derived : reference;
}

/// An acceleration in m/s² or g, integrated into `text`; any other unit is left alone.
bool IntegrateAcceleration(Unit& unit, const QString& text, float reference) {
  if (unit.text == "м/с^2") {
    unit = {text, Carry(unit.reference, {3e-4f, 1e-6f}, reference), std::pow(kMillimetresInMetre, 2)};
  } else if (unit.text == "g") {
    unit = {text, Carry(unit.reference, {3e-5f, 1e-7f}, reference), std::pow(kMillimetresPerSecondSquaredInG, 2)};
  } else {
    return false;
  }
  return true;
}

void Differentiate(Unit& unit) {
  if (!Replace(unit.text, "*с^2", "*с") && !Replace(unit.text, "*с")) unit.text += "/с";
}

void DifferentiateTwice(Unit& unit) {
  if (Replace(unit.text, "*с^2")) return;
  unit.text += Replace(unit.text, "*с") ? "/с" : "/с^2";
}

void Integrate(Unit& unit) {
  if (IntegrateAcceleration(unit, "мм/с", kVelocityReference)) return;
  if (unit.text == "м/с") {
    unit = {"мм", Carry(unit.reference, {5e-8f}, kDisplacementReference), std::pow(kMillimetresInMetre, 2)};
  } else if (Replace(unit.text, "/с^2", "/с")) {
    unit.reference = Carry(unit.reference, {0.3f}, kVelocityReference);
  } else if (Replace(unit.text, "/с")) {
    unit.reference = Carry(Carry(unit.reference, {5e-8f}, 1e-6f), {kVelocityReference}, kDisplacementReference);
  } else {
    unit.text += "*с";
  }
}

void IntegrateTwice(Unit& unit) {
  if (IntegrateAcceleration(unit, "мм", kDisplacementReference) || Replace(unit.text, "/с^2")) return;
  unit.text += Replace(unit.text, "/с") ? "*с" : "*с^2";
}

}  // namespace

Unit DeriveUnit(const QString& channel_unit, float channel_reference, Integration integration) {
  Unit unit{channel_unit, channel_reference >= 0 ? channel_reference : kFallbackReference};
  if (integration == Integration::kSecondDerivative) DifferentiateTwice(unit);
  if (integration == Integration::kDerivative) Differentiate(unit);
  if (integration == Integration::kIntegral) Integrate(unit);
  if (integration == Integration::kDoubleIntegral) IntegrateTwice(unit);
  return unit;
}

int ReferenceDecimals(float reference, int fewest_decimals) {
  constexpr int kMostDecimals = 10;
  // A reference of 0.001 is a little less as a float, and still needs only three decimals.
  constexpr double kAlmostOne = 0.99;
  int decimals = fewest_decimals;
  while (decimals < kMostDecimals && reference < kAlmostOne * std::pow(0.1, decimals)) ++decimals;
  return decimals;
}

QString DecibelUnitText(const Unit& unit, int fewest_decimals) {
  const int decimals = ReferenceDecimals(unit.reference, fewest_decimals);
  return "дБ(" + platform::FormatNumber(QString("%#4.%1f").arg(decimals), unit.reference) + unit.text + ")";
}

QString CrossUnitSuffix(Integration integration) {
  constexpr const char* kSuffixes[] = {"/с^4", "/с^2", "", " с^2", " с^4"};
  return kSuffixes[static_cast<int>(integration)];
}

QString CrossUnit(const QString& first_unit, const QString& second_unit, Integration integration) {
  return first_unit + "*" + second_unit + CrossUnitSuffix(integration);
}

}  // namespace qelora::analysis
