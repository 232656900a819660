#pragma once

#include <QString>

namespace qelora::formats {

/// The text with a blank for each line break, tab or other control character, which tables and headers would take for
/// their own, and for what turns the direction of writing, and with it the value beside a name.
QString OneLine(QString text);

}  // namespace qelora::formats
