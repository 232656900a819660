#pragma once

#include <cstddef>
#include <span>

namespace qelora::analysis {

/// Appends whole rows, which lie end to end, to a spectrogram, and has it repainted once.
void AppendRows(auto& picture, std::span<const float> rows) {
  const std::size_t length = picture.Columns();
  for (; rows.size() >= length; rows = rows.subspan(length)) picture.AppendRowUnseen(rows.first(length));
  picture.update();
}

}  // namespace qelora::analysis
