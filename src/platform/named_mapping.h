#pragma once

#include <QString>
#include <cstddef>
#include <functional>
#include <optional>
#include <span>

#include "platform/file_descriptor.h"

namespace qelora::platform {

/// Memory that the processes of an installation share by its name: the file of that name in the runtime folder.
/// Its first user finds it zero, also after the last ones crashed, and its last user removes it. A process that is
/// stopped while it joins or leaves holds the others up for two seconds at most.
class NamedMapping {
 public:
  using Initializer = std::function<void(std::span<std::byte>)>;

  /// When the pages are taken from the runtime folder. Touching one for which it has no room would end the process.
  enum class Room {
    kAtOnce,
    kOnRequest,  ///< Users touch only what has been passed to `Reserve`.
  };

  /// Joins the mapping's users, or makes it anew when it has none. `initialize` fills the memory before anybody else
  /// can see it, and that memory is dropped when somebody else was faster. Empty, with errno set, when that fails or
  /// when the mapping is in use with another size; a folder without room is also journalled.
  static std::optional<NamedMapping> Open(const QString& name, std::size_t size, const Initializer& initialize = {},
                                          Room room = Room::kAtOnce);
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

  /// Takes the pages of a range, without making them resident. False when the folder has no room for them.
  [[nodiscard]] bool Reserve(std::size_t offset, std::size_t size) const;

  /// Makes a reserved range resident, so that whoever writes there never waits for a page. Several threads may share
  /// the work.
  void Touch(std::size_t offset, std::size_t size) const;

  /// Makes a range zero again for all users. It keeps its pages, and those that nobody has touched stay untouched.
  void Zero(std::size_t offset, std::size_t size) const;

  /// Makes a range zero again for all users, and gives its whole pages back to the system.
  void Discard(std::size_t offset, std::size_t size) const;

 private:
  NamedMapping(QString path, FileDescriptor file, bool is_fresh);
  /// Empty with ENOENT when there is no mapping in use.
  static std::optional<NamedMapping> Join(const QString& path);
  /// Empty with EEXIST when somebody else has made one meanwhile.
  static std::optional<NamedMapping> Create(const QString& path, std::size_t size, const Initializer& initialize,
                                            Room room);
  bool Map();

  QString path_;
  FileDescriptor file_;
  std::span<std::byte> bytes_;
  bool is_fresh_;
};

/// Tells the user that the runtime folder, which it names, has no room.
QString NoRuntimeRoomText();

}  // namespace qelora::platform
