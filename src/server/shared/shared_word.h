#pragma once

#include <atomic>

namespace qelora::server {

/// A counter or flag that one process writes while others read it. Loads acquire and stores release, so whatever was
/// written before the word is visible to whoever sees its new value.
///
/// Unlike std::atomic it is trivially copyable, so the record that holds it can be copied or cleared whole. Assigning
/// one SharedWord to another is such a plain copy: write `a = b.Load()` for an atomic one.
template <typename T>
class SharedWord {
 public:
  T Load() const { return Atomic().load(std::memory_order_acquire); }
  void Store(T value) { Atomic().store(value, std::memory_order_release); }
  operator T() const { return Load(); }
  SharedWord& operator=(T value) {
    Store(value);
    return *this;
  }

  /// Returns the value before the addition.
  T Add(T amount) { return Atomic().fetch_add(amount, std::memory_order_acq_rel); }
  T Exchange(T value) { return Atomic().exchange(value, std::memory_order_acq_rel); }
  /// Stores `to` only if the word holds `from`, and tells whether it did.
  bool Change(T from, T to) { return Atomic().compare_exchange_strong(from, to, std::memory_order_acq_rel); }

 private:
  static_assert(std::atomic_ref<T>::is_always_lock_free);
  std::atomic_ref<T> Atomic() const { return std::atomic_ref<T>(const_cast<T&>(value_)); }

  T value_;
};

}  // namespace qelora::server
