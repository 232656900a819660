#include "activex/chart/keys.h"

#include <string_view>

namespace qelora::chart {

Qt::Key LayoutIndependentKey(const QKeyEvent& event) {
  constexpr std::u32string_view kRussianOnAToZ = U"ФИСВУАПРШОЛДЬТЩЗЙКЫЕГМЦЧНЯ";
  const auto letter = kRussianOnAToZ.find(QChar::toUpper(static_cast<char32_t>(event.key())));
  return static_cast<Qt::Key>(letter == kRussianOnAToZ.npos ? event.key() : Qt::Key_A + static_cast<int>(letter));
}

QPoint CursorDirection(const QKeyEvent& event) {
  switch (LayoutIndependentKey(event)) {
    case Qt::Key_Left:
    case Qt::Key_A:
    case Qt::Key_4:
      return QPoint(-1, 0);
    case Qt::Key_Right:
    case Qt::Key_D:
    case Qt::Key_6:
      return QPoint(1, 0);
    case Qt::Key_Up:
    case Qt::Key_W:
    case Qt::Key_8:
      return QPoint(0, -1);
    case Qt::Key_Down:
    case Qt::Key_S:
    case Qt::Key_2:
      return QPoint(0, 1);
    default:
      return QPoint();
  }
}

}  // namespace qelora::chart
