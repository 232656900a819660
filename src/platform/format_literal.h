#pragma once

#include <QString>

namespace qelora::platform {

/// A text, such as a channel's name, made fit to stand as it is in a format of `FormatNumbers` or of a read-out.
inline QString AsLiteral(QString text) {
  return text.replace('%', "%%");
}

}  // namespace qelora::platform
