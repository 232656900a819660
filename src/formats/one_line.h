#pragma once

#include <QString>

namespace qelora::formats {

/// The text with a blank for each line break, tab or other control character. Tables and headers would take those for
/// their own.
QString OneLine(QString text);

}  // namespace qelora::formats
