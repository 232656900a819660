#include "activex/levelbar/level_delegate.h"

#include "activex/levelbar/lamps.h"

namespace qelora::activex {

void LevelDelegate::paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const {
  constexpr int kMargin = 2;
  QStyledItemDelegate::paint(painter, option, index);
  const QVariant level = index.data(kLevelRole);
  if (!level.isValid() || !option.widget) return;
  PaintLevelBar(*painter, option.rect.adjusted(kMargin, kMargin, -kMargin, -kMargin), level.toDouble(), *option.widget);
}

}  // namespace qelora::activex
