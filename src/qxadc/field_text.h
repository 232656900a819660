#pragma once

#include <cstring>
#include <string>

namespace qelora::qxadc {

/// The bytes of a module's text field, up to its terminator or its end.
template <std::size_t kSize>
std::string TextOf(const char (&field)[kSize]) {
  return {field, ::strnlen(field, kSize)};
}

}  // namespace qelora::qxadc
