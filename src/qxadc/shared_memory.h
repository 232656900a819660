#pragma once

#include <cstddef>
#include <memory>
#include <optional>

#include "platform/file_descriptor.h"

namespace qelora::qxadc {

/// Memory without a name, shared by handing its descriptor to another process. It ends with its last mapping, so a
/// module that comes back never meets the rings of its former self.
class SharedMemory {
 public:
  /// Zeroed memory that no holder can shrink. Throws `std::system_error` when the system has none.
  static SharedMemory Create(std::size_t bytes);
  /// Such memory for a stream's samples. Its sides keep apart by position, not by a lock, and a DAC may be playing what
  /// is being replaced.
  static SharedMemory CreateRing(std::size_t words);
  /// Empty when the descriptor is not that of `bytes` bytes.
  static std::optional<SharedMemory> Map(platform::FileDescriptor file, std::size_t bytes);

  int Descriptor() const { return file_.Get(); }
  template <typename Layout>
  Layout* As() const {
    return static_cast<Layout*>(view_.get());
  }

 private:
  struct Unmap {
    std::size_t bytes;
    void operator()(void* view) const;
  };

  SharedMemory(platform::FileDescriptor file, void* view, std::size_t bytes);

  platform::FileDescriptor file_;
  std::unique_ptr<void, Unmap> view_;
};

}  // namespace qelora::qxadc
