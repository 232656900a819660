#pragma once

#include <QByteArrayView>
#include <ranges>
#include <type_traits>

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

}  // namespace qelora::platform
