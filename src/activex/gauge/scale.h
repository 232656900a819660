#pragma once

#include <vector>

/// The arithmetic of a gauge's scale: its power of ten, its step, and where its ticks and labels stand.
namespace qelora::activex {

/// The power of ten that a range's labels are divided by; 0 for a range that reads well as it is.
int DecimalExponent(double min, double max);

/// The decimals of a label: what the number needs, but at most two below 10, one below 100 and none above.
int LabelDecimals(double number);

/// Where `value` lies between `min` (0) and `max` (1), not limited to them. 0 when the range is empty.
double RangeFraction(double value, double min, double max);

enum class TickKind { kFull, kHalf, kTenth };

struct ScaleTick {
  double fraction;  ///< 0 at the scale's start, 1 at its end.
  TickKind kind;
};

struct ScaleLabel {
  double fraction;
  double number;  ///< Divided by the scale's power of ten.
  int decimals;
};

/// A straight scale, divided as finely as the room for its labels allows.
class Scale {
 public:
  enum class Mode {
    kEmpty,      ///< The limits are equal or no numbers.
    kNoLabels,   ///< Too short even for the labels of its ends.
    kEndLabels,  ///< Too short for more than those, or no step suits the range.
    kExact,      ///< The step divides the range; the marks start at its start.
    kRounded,    ///< The marks stand at the multiples of the step.
  };

  static Scale Vertical(double min, double max, double length_px, double character_height_px);
  static Scale Horizontal(double min, double max, double length_px, double character_width_px);

  bool HasLabels() const { return mode_ >= Mode::kEndLabels; }
  int Exponent() const { return exponent_; }

  /// The distance of the marks, divided by the power of ten. The whole range when there are only the ends.
  double Step() const { return step_; }
  int MarkCount() const { return mark_count_; }

  /// What a notch of the wheel moves, as a share of the range.
  double WheelFraction() const;

  std::vector<ScaleTick> Ticks(bool with_tenths) const;
  /// From start to end. Marks closer than half a step to an end leave the room to the end's label.
  std::vector<ScaleLabel> Labels() const;

 private:
  struct Rules;

  Scale(double min, double max, double room_in_labels, const Rules& rules);
  void ChooseStep(double room_in_labels, const Rules& rules);
  bool IsStepped() const { return mode_ >= Mode::kExact; }
  double FractionOf(double number) const { return RangeFraction(number, start_, end_); }
  std::vector<double> InnerLabelNumbers() const;

  int exponent_;
  double start_;
  double end_;
  Mode mode_ = Mode::kEmpty;
  double step_ = 0;
  double first_mark_ = 0;
  int mark_count_ = 0;
};

}  // namespace qelora::activex
