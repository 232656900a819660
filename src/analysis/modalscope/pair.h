#pragma once

#include <array>

namespace qelora::modalscope {

enum Side { kReference, kMeasured };
inline constexpr Side kSides[] = {kReference, kMeasured};

/// One for each `Side`.
template <typename Value>
using Pair = std::array<Value, 2>;

}  // namespace qelora::modalscope
