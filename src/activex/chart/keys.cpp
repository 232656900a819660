#include "activex/chart/keys.h"

#include <string_view>

namespace qelora::chart {

Qt::Key LayoutIndependentKey(const QKeyEvent& event) {
  constexpr std::u32string_view kRussianOnAToZ = U"ФИСВУАПРШОЛДЬТЩЗЙКЫЕГМЦЧНЯ";
  const auto letter = kRussianOnAToZ.find(QChar::toUpper(static_cast<char32_t>(event.key())));
  return static_cast<Qt::Key>(letter == kRussianOnAToZ.npos ? event.key() : Qt::Key_A + static_cast<int>(letter));
}

}  // namespace qelora::chart
