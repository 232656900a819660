#include "qxadc/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdint>
#include <system_error>

#ifdef __SANITIZE_THREAD__
extern "C" void AnnotateBenignRaceSized(const char* file, int line, const volatile void* begin, std::size_t bytes,
                                        const char* why);
#endif

namespace qelora::qxadc {

SharedMemory SharedMemory::Create(std::size_t bytes) {
  platform::FileDescriptor file(::memfd_create("qxadc", MFD_CLOEXEC | MFD_ALLOW_SEALING));
  if (file && ::ftruncate(file.Get(), static_cast<off_t>(bytes)) == 0 &&
      ::fcntl(file.Get(), F_ADD_SEALS, F_SEAL_SHRINK) == 0) {
    if (auto memory = Map(std::move(file), bytes)) return std::move(*memory);
  }
  throw std::system_error(errno, std::generic_category(), "общая память");
}

SharedMemory SharedMemory::CreateRing(std::size_t words) {
  const std::size_t bytes = words * sizeof(std::int16_t);
  SharedMemory ring = Create(bytes);
#ifdef __SANITIZE_THREAD__
  AnnotateBenignRaceSized(__FILE__, __LINE__, ring.view_.get(), bytes, "samples");
#endif
  return ring;
}

std::optional<SharedMemory> SharedMemory::Map(platform::FileDescriptor file, std::size_t bytes) {
  struct stat status {};
  if (::fstat(file.Get(), &status) != 0 || static_cast<std::size_t>(status.st_size) != bytes) return std::nullopt;
  void* const view = ::mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, file.Get(), 0);
  if (view == MAP_FAILED) return std::nullopt;
  return SharedMemory(std::move(file), view, bytes);
}

SharedMemory::SharedMemory(platform::FileDescriptor file, void* view, std::size_t bytes)
    : file_(std::move(file)), view_(view, Unmap{bytes}) {}

void SharedMemory::Unmap::operator()(void* view) const {
  ::munmap(view, bytes);
}

}  // namespace qelora::qxadc
