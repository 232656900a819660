#pragma once

#include <QString>
#include <array>
#include <span>
#include <vector>

#include "activex/common/ole_color.h"

namespace qelora::grid {

inline constexpr int kMaxPoints = 500000;
inline constexpr int kMaxCurves = 20;

/// How one curve is drawn and read out.
struct CurveStyle {
  activex::OleColor color = 0x2020C0;
  int line_type = 1;  ///< See `CGridCtrl::TypeLine`.
  bool shown = false;
  QString format = "y=%7.2f";
};

/// The samples of a grid's curves, which all have the same length, and the points' own X coordinates.
class Curves {
 public:
  Curves();

  int size() const { return size_; }
  int count() const { return count_; }

  /// Takes the nearest valid shape and sets all samples to zero. Coordinates stay; new ones are their point's index.
  void Reshape(int size, int count);

  /// Copies a curve. NaN and the infinities are gaps. The last of too few `values` fills the rest.
  void Load(int curve, std::span<const float> values);
  void LoadCoordinates(std::span<const float> values);
  /// Makes every coordinate its point's index.
  void ResetCoordinates();

  std::span<const float> Samples(int curve) const;
  std::span<const float> Coordinates() const { return coordinates_; }

  /// Styles outlast a change of shape, and exist for all `kMaxCurves`.
  CurveStyle& Style(int curve) { return styles_[curve]; }
  const CurveStyle& Style(int curve) const { return styles_[curve]; }

  /// Indexes of the curves that are shown, in rising order.
  std::vector<int> Shown() const;

 private:
  int size_ = 0;
  int count_ = 0;
  std::vector<float> samples_;
  std::vector<float> coordinates_;
  std::array<CurveStyle, kMaxCurves> styles_;
};

}  // namespace qelora::grid
