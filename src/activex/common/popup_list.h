#pragma once

#include <QStringList>
#include <QWidget>
#include <functional>

namespace qelora::activex {

/// A list of texts that pops up over a control for the user to choose one.
struct PopupList {
  enum class Mark { kRadio, kCheck };

  QStringList items;
  std::function<bool(int index)> is_marked;
  /// Called with the user's choice; not at all when the list is dismissed or its owner is gone.
  std::function<void(int index)> choose;
  Mark mark = Mark::kRadio;
  int minimum_width = 0;
};

/// Opens `list` with its top left corner at `screen_position` and returns at once. An empty list does not open.
void ShowPopupList(QWidget& owner, const QPoint& screen_position, const PopupList& list);

}  // namespace qelora::activex
