#pragma once

#include <QColor>

#include "activex/xychart/model.h"

namespace qelora::xychart {

/// The colour of each place of the curve, running evenly from the begin colour at index 0 towards the end colour.
class Gradient {
 public:
  /// The model has at least one place.
  explicit Gradient(const Model& model) {
    const QColor begin = activex::FromOleColor(model.colors.curve_begin);
    const QColor end = activex::FromOleColor(model.colors.curve_end);
    const auto channel = [length = model.points.length()](std::int64_t from, std::int64_t to) {
      return Channel{from * kOne, (to - from) * kOne / length};
    };
    red_ = channel(begin.red(), end.red());
    green_ = channel(begin.green(), end.green());
    blue_ = channel(begin.blue(), end.blue());
  }

  QRgb operator[](int index) const { return qRgb(red_.At(index), green_.At(index), blue_.At(index)); }

 private:
  static constexpr int kFractionBits = 40;
  static constexpr std::int64_t kOne = std::int64_t{1} << kFractionBits;

  struct Channel {
    int At(int index) const { return static_cast<int>((start + index * step) >> kFractionBits); }

    std::int64_t start;
    std::int64_t step;
  };

  Channel red_;
  Channel green_;
  Channel blue_;
};

}  // namespace qelora::xychart
