#pragma once

#include <QComboBox>
#include <algorithm>

namespace qelora::autolog {

/// A selection outside the list becomes its nearest end.
inline void FillList(QComboBox& list, const QStringList& entries, int selection) {
  list.clear();
  list.addItems(entries);
  list.setCurrentIndex(std::min<int>(std::max(selection, 0), entries.size() - 1));
}

}  // namespace qelora::autolog
