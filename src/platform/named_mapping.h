#pragma once

#include <QString>
#include <cstddef>
#include <functional>
#include <optional>
#include <span>

#include "platform/file_descriptor.h"

namespace qelora::platform {

/// Memory that the processes of an installation share by its name: the file of that name in the runtime folder.
/// It takes no room until it is touched. Its first user finds it zero, also after the last ones crashed, and its last
/// user removes it.
class NamedMapping {
 public:
  using Initializer = std::function<void(std::span<std::byte>)>;

  /// Joins the mapping's users, or makes it anew when it has none; `initialize` then runs before anybody else can join.
  /// Empty, with errno set, when that fails or when the mapping is in use with another size.
  static std::optional<NamedMapping> Open(const QString& name, std::size_t size, const Initializer& initialize = {});
  /// Joins a mapping that is in use, whatever its size. Empty when it has no user.
  static std::optional<NamedMapping> OpenExisting(const QString& name);

  NamedMapping(NamedMapping&&) = default;
  NamedMapping& operator=(NamedMapping other) noexcept;
  ~NamedMapping();

  std::span<std::byte> Bytes() const { return bytes_; }
  template <typename Layout>
  Layout* As() const {
    return reinterpret_cast<Layout*>(bytes_.data());
  }

  /// Whether this user made the mapping anew.
  bool IsFresh() const { return is_fresh_; }

  /// Takes the memory of a range now. False when there is no room for it: touching it would then end the process.
  [[nodiscard]] bool Reserve(std::size_t offset, std::size_t size) const;

  /// Makes a range zero again for all users, and gives its whole pages back to the system.
  void Discard(std::size_t offset, std::size_t size) const;

 private:
  NamedMapping(QString path, FileDescriptor file, bool is_fresh);
  static std::optional<NamedMapping> Join(const QString& name, std::size_t size, const Initializer& initialize);

  QString path_;
  FileDescriptor file_;
  std::span<std::byte> bytes_;
  bool is_fresh_;
};

}  // namespace qelora::platform
