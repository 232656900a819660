#include "activex/gauge/scale.h"

#include <algorithm>
#include <cmath>

namespace qelora::activex {
namespace {

constexpr double kSteps[] = {500, 250, 200, 100, 50, 25, 20, 10, 5, 2.5, 2, 1, 0.5, 0.25, 0.2, 0.1, 0.05, 0.02, 0.01};

/// A number this close to a mark, in steps, counts as on it.
constexpr double kOnMark = 0.01;
constexpr double kRoundingError = 1e-9;
constexpr int kTenths = 10;

/// The width that a label claims on a horizontal scale, in characters.
int LabelCharacters(double number) {
  const int whole_digits = std::abs(number) < 10 ? 1 : std::abs(number) < 100 ? 2 : 3;
  return 2 * std::min(whole_digits + LabelDecimals(number), 3);
}

}  // namespace

int DecimalExponent(double min, double max) {
  const double magnitude = std::log10(max > 0 ? max : -min);
  if (!std::isfinite(magnitude)) return 0;
  if (magnitude > 3) return static_cast<int>(std::ceil(magnitude)) - 1;
  return magnitude < 0 ? static_cast<int>(std::floor(magnitude)) : 0;
}

int LabelDecimals(double number) {
  const double size = std::abs(number);
  if (size < 0.01 - kRoundingError || !(size < 100)) return 0;
  if (size >= 10) return std::lround(size * 10) % 10 != 0 ? 1 : 0;
  const long hundredths = std::lround(size * 100) % 100;
  return hundredths % 10 != 0 ? 2 : hundredths != 0 ? 1 : 0;
}

double RangeFraction(double value, double min, double max) {
  const double fraction = (value - min) / (max - min);
  return min == max || std::isnan(fraction) ? 0 : fraction;
}

/// Lengths are counted in labels.
struct Scale::Rules {
  double room_for_end_labels;
  double room_for_steps;
  double fewest_steps;
  double finest_step;
};

Scale Scale::Vertical(double min, double max, double length_px, double character_height_px) {
  constexpr Rules kRules{.room_for_end_labels = 4, .room_for_steps = 10, .fewest_steps = 4, .finest_step = 0.1};
  return {min, max, length_px / character_height_px, kRules};
}

Scale Scale::Horizontal(double min, double max, double length_px, double character_width_px) {
  constexpr Rules kRules{.room_for_end_labels = 2, .room_for_steps = 4, .fewest_steps = 2, .finest_step = 0.01};
  // Finer steps make longer labels, so the room for one grows until the labels that result fit in it.
  for (int characters = 2;; characters += 2) {
    const Scale scale(min, max, length_px / (characters * character_width_px), kRules);
    const auto fits = [&](double number) { return LabelCharacters(number) <= characters; };
    if (std::ranges::all_of(scale.InnerLabelNumbers(), fits)) return scale;
  }
}

Scale::Scale(double min, double max, double room_in_labels, const Rules& rules)
    : exponent_(DecimalExponent(min, max)), start_(min / std::pow(10, exponent_)), end_(max / std::pow(10, exponent_)) {
  if (start_ == end_ || !std::isfinite(end_ - start_)) return;
  mode_ = room_in_labels < rules.room_for_end_labels ? Mode::kNoLabels : Mode::kEndLabels;
  step_ = end_ - start_;
  first_mark_ = start_;
  mark_count_ = 2;
  if (room_in_labels >= rules.room_for_steps) ChooseStep(room_in_labels, rules);
}

void Scale::ChooseStep(double room_in_labels, const Rules& rules) {
  const double span = end_ - start_;
  const double most_steps = std::ceil(room_in_labels / 2 - 0.5);
  // The finest step that divides the range wins; failing that, the finest of all.
  for (const double step : kSteps) {
    const double steps = span / step;
    const double whole_steps = std::floor(steps + kRoundingError);
    if (step < rules.finest_step || whole_steps < rules.fewest_steps || steps > most_steps + kRoundingError) continue;
    if (steps - whole_steps < kOnMark) {
      mode_ = Mode::kExact;
      step_ = step;
      first_mark_ = start_;
      mark_count_ = static_cast<int>(whole_steps) + 1;
    } else if (mode_ != Mode::kExact) {
      const double first = std::ceil(start_ / step - kOnMark);
      mode_ = Mode::kRounded;
      step_ = step;
      first_mark_ = first * step;
      mark_count_ = static_cast<int>(std::floor(end_ / step + kOnMark) - first) + 1;
    }
  }
}

double Scale::WheelFraction() const {
  constexpr double kWithoutSteps = 1.0 / 8;
  return IsStepped() ? step_ / (end_ - start_) / 2 : kWithoutSteps;
}

std::vector<ScaleTick> Scale::Ticks(bool with_tenths) const {
  if (mode_ == Mode::kEmpty) return {};
  std::vector<ScaleTick> ticks{{0, TickKind::kFull}, {1, TickKind::kFull}};
  const double clearance = kOnMark * step_ / (end_ - start_);
  for (int tenth = 1 - kTenths; tenth < mark_count_ * kTenths; ++tenth) {
    const double fraction = FractionOf(first_mark_ + tenth * step_ / kTenths);
    if (fraction <= clearance || fraction >= 1 - clearance) continue;
    if (tenth % (kTenths / 2) == 0) {
      ticks.push_back({fraction, tenth % kTenths == 0 ? TickKind::kFull : TickKind::kHalf});
    } else if (with_tenths) {
      ticks.push_back({fraction, TickKind::kTenth});
    }
  }
  return ticks;
}

std::vector<ScaleLabel> Scale::Labels() const {
  if (!HasLabels()) return {};
  const std::vector<double> inner = InnerLabelNumbers();
  int decimals = LabelDecimals(step_);
  for (const double number : inner) decimals = std::max(decimals, LabelDecimals(number));
  std::vector<ScaleLabel> labels{{0, start_, LabelDecimals(start_)}};
  for (const double number : inner) labels.push_back({FractionOf(number), number, decimals});
  labels.push_back({1, end_, LabelDecimals(end_)});
  return labels;
}

std::vector<double> Scale::InnerLabelNumbers() const {
  std::vector<double> numbers;
  for (int mark = 0; IsStepped() && mark < mark_count_; ++mark) {
    const double number = first_mark_ + mark * step_;
    if (std::min(number - start_, end_ - number) / step_ >= 0.5 - kRoundingError) numbers.push_back(number);
  }
  return numbers;
}

}  // namespace qelora::activex
