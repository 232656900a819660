#pragma once

#include <QtGlobal>
#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace qelora::recbrowse {

/// Rows are counted in `int`, as scroll bars count them.
inline constexpr int kMostRows = 2'000'000'000;

/// Evenly spaced values.
struct Ramp {
  double first = 0;
  double step = 1;
  int count = 0;
};

/// A run of rows.
struct RowRange {
  int first = 0;
  int count = 0;

  int End() const { return first + count; }
  bool Holds(int row) const { return row >= first && row < End(); }
  bool operator==(const RowRange&) const = default;
};

/// The values of a column. A signal's axis is a ramp, which takes no memory and keeps double precision until it is
/// edited.
template <typename Value>
class Series {
 public:
  Series() = default;
  explicit Series(std::vector<Value> values) : stored_(std::move(values)) {}
  explicit Series(Ramp ramp) : ramp_(ramp) {}
  /// `exact` has the same values in double precision, which each keeps until it is edited.
  Series(std::vector<Value> values, std::vector<double> exact) : stored_(std::move(values)), exact_(std::move(exact)) {}

  int Size() const { return ramp_ ? ramp_->count : static_cast<int>(stored_.size()); }
  bool Has(int row) const { return row >= 0 && row < Size(); }
  double operator[](int row) const {
    return ramp_ ? ramp_->first + row * ramp_->step : IsExact(row) ? exact_[row] : stored_[row];
  }
  /// The row has more digits than a `Value`.
  bool IsExact(int row) const { return !exact_.empty() && !std::isnan(exact_[row]); }

  const std::optional<Ramp>& AsRamp() const { return ramp_; }
  /// Empty for a ramp.
  std::span<const Value> Stored() const { return stored_; }

  /// Fills `out` from row `first` on, and with zeros past the end.
  void Read(int first, std::span<Value> out) const {
    const int count = std::clamp(Size() - first, 0, static_cast<int>(out.size()));
    if (ramp_) {
      for (int i = 0; i < count; ++i) out[i] = static_cast<Value>((*this)[first + i]);
    } else if (count > 0) {
      std::copy_n(stored_.begin() + first, count, out.begin());
    }
    std::ranges::fill(out.subspan(count), Value{});
  }

  /// For changes to many rows, after which none has more digits than a `Value`.
  std::vector<Value>& Edit() {
    exact_ = {};
    if (ramp_) {
      stored_.resize(Size());
      Read(0, stored_);
      ramp_.reset();
    }
    return stored_;
  }

  /// Zeros fill the way to a row past the end.
  void Set(int row, Value value) {
    std::vector<double> exact = std::move(exact_);
    std::vector<Value>& values = Edit();
    if (row >= Size()) values.resize(row + 1);
    values[row] = value;
    if (exact.empty()) return;
    constexpr double kAsStored = std::numeric_limits<double>::quiet_NaN();
    exact.resize(values.size(), kAsStored);
    exact[row] = kAsStored;
    exact_ = std::move(exact);
  }

 private:
  std::vector<Value> stored_;
  std::vector<double> exact_;  ///< Empty, or as long. NaN where the stored value is all.
  std::optional<Ramp> ramp_;
};

}  // namespace qelora::recbrowse
