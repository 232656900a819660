#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace qelora::activex {

/// The rows of a spectrogram in time order. The newest is always the last, `Rows() - 1`; a new one moves the others
/// down an index and drops row 0. Until the ring has filled, its low rows are empty.
class CellRing {
 public:
  CellRing(int columns, int rows) { Reset(columns, rows); }

  /// Empties the ring and allocates it anew.
  void Reset(int columns, int rows);
  /// Takes over whole rows, the oldest first; the ring then has exactly that many.
  void Assign(int columns, std::vector<float> cells);
  void Clear();

  /// A short row is filled up with its last value, a long one is cut, and an empty one is ignored.
  void Append(std::span<const float> row);

  int Columns() const { return columns_; }
  int Rows() const { return rows_; }

  /// Empty for a row that is not yet written or does not exist.
  std::span<const float> Row(int row) const;

  /// A number that stays with a row as it moves through the ring, and is never given to other data.
  std::int64_t SerialOf(int row) const { return first_serial_ + row; }

 private:
  int columns_ = 0;
  int rows_ = 0;
  int filled_ = 0;
  int oldest_slot_ = 0;
  std::int64_t first_serial_ = 0;
  std::vector<float> cells_;
};

}  // namespace qelora::activex
