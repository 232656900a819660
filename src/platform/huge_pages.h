#pragma once

#include <sys/mman.h>

#include <cstdint>
#include <thread>
#include <vector>

namespace qelora::platform {

/// Reserves room that is about to be filled. Large room is asked for in huge pages, which the returned thread has the
/// system clear while the caller fills the first of them. Keep it until then, and do not let the vector grow further.
template <typename Value>
[[nodiscard]] std::jthread ReserveInHugePages(std::vector<Value>& values, std::size_t count) {
  constexpr std::size_t kHugePageBytes = 2 << 20;
  values.reserve(count);
  const std::size_t bytes = count * sizeof(Value);
  if (bytes < 2 * kHugePageBytes) return {};
  char* const room = reinterpret_cast<char*>(values.data());
  const std::size_t to_page = -reinterpret_cast<std::uintptr_t>(room) % kHugePageBytes;
  ::madvise(room + to_page, bytes - to_page, MADV_HUGEPAGE);
  return std::jthread([=] { ::madvise(room + to_page, bytes - to_page, MADV_POPULATE_WRITE); });
}

}  // namespace qelora::platform
