#pragma once

#include <QVariantMap>

/// A control lists its persistent properties once, as calls of `exchange(key, member)`, and runs that list with a
/// `PropertySaver` or a `PropertyLoader`.
namespace qelora::chart {

struct PropertySaver {
  template <typename T>
  void operator()(const char* key, const T& member) {
    stored.insert(key, QVariant::fromValue(member));
  }

  QVariantMap stored;
};

/// A member whose key is missing, or whose value is of no use for it, stays as it is.
struct PropertyLoader {
  template <typename T>
  void operator()(const char* key, T& member) const {
    if (QVariant value = stored.value(key); value.convert(QMetaType::fromType<T>())) member = value.value<T>();
  }

  const QVariantMap& stored;
};

}  // namespace qelora::chart
