#pragma once

#include <QtGlobal>
#include <algorithm>
#include <optional>
#include <span>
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

  int Size() const { return ramp_ ? ramp_->count : static_cast<int>(stored_.size()); }
  bool Has(int row) const { return row >= 0 && row < Size(); }
  double operator[](int row) const { return ramp_ ? ramp_->first + row * ramp_->step : stored_[row]; }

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

  std::vector<Value>& Edit() {
    if (ramp_) {
      stored_.resize(Size());
      Read(0, stored_);
      ramp_.reset();
    }
    return stored_;
  }

  /// Zeros fill the way to a row past the end.
  void Set(int row, Value value) {
    std::vector<Value>& values = Edit();
    if (row >= Size()) values.resize(row + 1);
    values[row] = value;
  }

 private:
  std::vector<Value> stored_;
  std::optional<Ramp> ramp_;
};

}  // namespace qelora::recbrowse
