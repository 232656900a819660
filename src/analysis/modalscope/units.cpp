#include "analysis/modalscope/units.h"

namespace qelora::modalscope {
namespace {

/// Replaces the first `part`. False when there is none.
bool ReplacePart(QString& unit, const QString& part, const QString& replacement) {
  const qsizetype at = unit.indexOf(part);
  if (at >= 0) unit.replace(at, part.size(), replacement);
  return at >= 0;
}

}  // namespace

QString MultiplyUnit(QString unit, const QString& factor) {
  if (factor == kSeconds) {
    if (unit == "g") return "м/с";
    if (ReplacePart(unit, "*c^2", "*c^3")) return unit;
    if (unit.contains("*c")) return unit + "^2";
    if (ReplacePart(unit, "/c^3", "")) return unit + "g";
    if (ReplacePart(unit, "/c^2", "/c") || ReplacePart(unit, "/c", "")) return unit;
  }
  return unit + "*" + factor;
}

QString DivideUnit(QString numerator, const QString& denominator) {
  if (numerator == denominator) return {};
  if (denominator == kSeconds) {
    if (numerator == "g") return "м/с^3";
    if (ReplacePart(numerator, "*c^2", "*c") || ReplacePart(numerator, "*c", "") ||
        ReplacePart(numerator, "/c^2", "/c^3")) {
      return numerator;
    }
    if (numerator.contains("/c")) return numerator + "^2";
  }
  const bool needs_brackets = numerator.contains('/') || denominator.contains('/');
  return numerator + (needs_brackets ? "/(" + denominator + ")" : "/" + denominator);
}

}  // namespace qelora::modalscope
