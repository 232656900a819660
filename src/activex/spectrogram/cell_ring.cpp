#include "activex/spectrogram/cell_ring.h"

#include <algorithm>
#include "activex/chart/load_values.h"

namespace qelora::activex {

void CellRing::Reset(int columns, int rows) {
  Assign(columns, std::vector<float>(static_cast<std::size_t>(columns) * rows));
  Clear();
}

void CellRing::Assign(int columns, std::vector<float> cells) {
  Clear();
  cells_ = std::move(cells);
  columns_ = columns;
  rows_ = filled_ = static_cast<int>(cells_.size() / columns);
}

void CellRing::Clear() {
  first_serial_ += std::max(rows_, 1);  // Even a ring without rows is drawn as one empty row.
  filled_ = 0;
  oldest_slot_ = 0;
}

void CellRing::Append(std::span<const float> row) {
  if (row.empty() || rows_ == 0) return;
  chart::LoadValues(row, std::span(cells_).subspan(static_cast<std::size_t>(oldest_slot_) * columns_, columns_));
  oldest_slot_ = (oldest_slot_ + 1) % rows_;
  filled_ = std::min(filled_ + 1, rows_);
  ++first_serial_;
}

std::span<const float> CellRing::Row(int row) const {
  if (row < rows_ - filled_ || row >= rows_) return {};
  return std::span(cells_).subspan(static_cast<std::size_t>((oldest_slot_ + row) % rows_) * columns_, columns_);
}

}  // namespace qelora::activex
