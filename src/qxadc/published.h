#pragma once

#include <atomic>
#include <cstdint>

namespace qelora::qxadc {

/// A value in shared memory that one thread at a time writes. A reader never waits, not even for a writer that was
/// stopped half-way. All zero is a valid state.
template <typename Value>
class Published {
 public:
  bool WasWritten() const { return version_.load(std::memory_order_acquire) != 0; }

  Value Read() const {
    for (;;) {
      const std::uint64_t version = version_.load(std::memory_order_acquire);
      const Value value = copies_[version % 2];
      std::atomic_thread_fence(std::memory_order_acquire);
      if (version_.load(std::memory_order_relaxed) == version) return value;
    }
  }

  /// Fills the copy that the version does not point at, then moves the version.
  void Write(const Value& value) {
    const std::uint64_t version = version_.load(std::memory_order_relaxed) + 1;
    std::atomic_thread_fence(std::memory_order_release);
    copies_[version % 2] = value;
    version_.store(version, std::memory_order_release);
  }

 private:
  std::atomic<std::uint64_t> version_;
  Value copies_[2];
};

}  // namespace qelora::qxadc
