#pragma once

#include <QByteArrayView>
#include <algorithm>
#include <ranges>
#include <type_traits>
#include <vector>

/// Memory as it goes into a file or onto the wire. A view lives no longer than what it shows.
namespace qelora::platform {

/// The bytes of one number or fixed layout.
template <typename Value>
requires(std::is_trivially_copyable_v<Value> && !std::ranges::range<Value> && !std::is_pointer_v<Value>) QByteArrayView
    BytesOf(const Value& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

/// The bytes of all the elements of an array, vector or span.
template <std::ranges::contiguous_range Values>
requires std::is_trivially_copyable_v<std::ranges::range_value_t<Values>> QByteArrayView BytesOf(const Values& values) {
  return {reinterpret_cast<const char*>(std::ranges::data(values)),
          static_cast<qsizetype>(std::ranges::size(values) * sizeof(std::ranges::range_value_t<Values>))};
}

/// The number or fixed layout that the bytes begin with. What too few bytes do not reach keeps its default.
template <typename Value>
Value FromBytes(QByteArrayView bytes) {
  static_assert(std::is_trivially_copyable_v<Value>);
  Value value{};
  std::copy_n(bytes.data(), std::min<std::size_t>(bytes.size(), sizeof value), reinterpret_cast<char*>(&value));
  return value;
}

/// All the whole elements that the bytes hold.
template <typename Value>
std::vector<Value> VectorFromBytes(QByteArrayView bytes) {
  static_assert(std::is_trivially_copyable_v<Value>);
  std::vector<Value> values(bytes.size() / sizeof(Value));
  std::copy_n(bytes.data(), values.size() * sizeof(Value), reinterpret_cast<char*>(values.data()));
  return values;
}

}  // namespace qelora::platform
