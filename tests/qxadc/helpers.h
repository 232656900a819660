#pragma once

#include <gtest/gtest.h>

#include "qxadc/qxadc.h"

namespace qelora::qxadc {

/// The type of a test rig's modules unless it names another.
inline constexpr int kType = 15;

/// What a getter gives for module 0 of a type.
template <typename Value>
Value Get(int (*getter)(int, int, Value*), int type = kType) {
  Value value{};
  EXPECT_EQ(getter(type, 0, &value), kOk);
  return value;
}

/// The same for one of its inputs, outputs or list entries.
template <typename Value>
Value Get(int (*getter)(int, int, int, Value*), int index) {
  Value value{};
  EXPECT_EQ(getter(kType, 0, index, &value), kOk);
  return value;
}

}  // namespace qelora::qxadc
