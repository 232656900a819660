#include "viewer/recbrowse/data/steady_reading.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QFile>
#include <algorithm>
#include <array>
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/file_descriptor.h"
#include "platform/file_lock.h"
#include "viewer/recbrowse/data/file_kinds.h"

namespace qelora::recbrowse {
namespace {

using namespace std::chrono_literals;

struct FileState {
  ino_t inode = 0;
  std::int64_t size = 0;
  std::chrono::nanoseconds written_at{};  ///< By the file system's clock, which goes in steps of some milliseconds.

  bool operator==(const FileState&) const = default;
};

/// Of a regular file.
std::optional<FileState> StateOf(const QByteArray& path) {
  struct stat found;
  if (::stat(path, &found) != 0 || !S_ISREG(found.st_mode)) return std::nullopt;
  const timespec& time = found.st_mtim;
  return FileState{found.st_ino, found.st_size,
                   std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec)};
}

/// A hash of the first `size` bytes. Empty when there are fewer.
std::optional<std::size_t> HashOfStart(const QByteArray& path, std::int64_t size) {
  const platform::FileDescriptor file(::open(path, O_RDONLY | O_CLOEXEC));
  std::string piece(std::size_t{1} << 18, '\0');
  std::size_t hash = 0;
  while (file && size > 0) {
    const ssize_t count = ::read(file.Get(), piece.data(), std::min<std::size_t>(piece.size(), size));
    if (count <= 0) return std::nullopt;
    hash = 31 * hash + std::hash<std::string_view>()(std::string_view(piece).substr(0, count));
    size -= count;
  }
  return file ? std::optional(hash) : std::nullopt;
}

/// Whether one of the suite's recorders has the file, which only adds to it.
bool IsBeingRecorded(const QByteArray& path) {
  const platform::FileDescriptor file(::open(path, O_RDONLY | O_CLOEXEC));
  return file && platform::IsByteLocked(file.Get(), platform::kWholeFile);
}

/// False for a table whose last line is unfinished, which would give a false number: as a rule more is coming.
bool HasWholeLines(const QByteArray& path) {
  if (KindOf(QFile::decodeName(path)) != FileKind::kTable) return true;
  const platform::FileDescriptor file(::open(path, O_RDONLY | O_CLOEXEC));
  std::array<char, 2> end{};
  const bool is_read = file && ::lseek(file.Get(), -std::ssize(end), SEEK_END) >= 0 &&
                       ::read(file.Get(), end.data(), end.size()) == std::ssize(end);
  return !is_read || end[1] == '\n' || (end[0] == '\n' && end[1] == '\0');  // The latter in UTF-16.
}

/// One file, from before it is read until afterwards.
class WatchedFile {
 public:
  /// Gives somebody who is writing it a moment to finish. `may_grow` costs as much as reading it.
  WatchedFile(const QString& path, bool may_grow) : path_(QFile::encodeName(path)), state_(StateOf(path_)) {
    if (!state_ || IsBeingRecorded(path_)) return;
    is_watched_ = true;
    start_size_ = state_->size;
    if (may_grow && start_size_ > 0) start_ = HashOfStart(path_, start_size_);
    WaitForRest();
  }

  bool WasReplaced() const {
    const std::optional<FileState> now = StateOf(path_);
    return now && state_ && now->inode != state_->inode;
  }

  /// One that has been replaced or removed since was whole.
  bool WasSteady(bool may_grow_without_rest) const {
    const std::optional<FileState> now = StateOf(path_);
    if (!is_watched_ || !now || !state_ || now->inode != state_->inode) return true;
    if (is_at_rest_ && now == state_) return true;
    if (!start_ || now->size < start_size_ || !(is_at_rest_ || may_grow_without_rest)) return false;
    return HashOfStart(path_, start_size_) == start_;
  }

 private:
  void WaitForRest() {
    constexpr auto kRecent = 1s;
    constexpr auto kRest = 100ms;
    constexpr int kMostLooks = 6;
    constexpr std::int64_t kWrittenAtOnce = 1 << 18;
    const auto is_older_than = [this](auto age) {
      const auto now = std::chrono::system_clock::now().time_since_epoch();
      return !state_ || std::chrono::abs(now - state_->written_at) > age;
    };
    // An empty one may be about to be filled.
    const bool is_small = state_->size > 0 && state_->size <= kWrittenAtOnce;
    is_at_rest_ = is_older_than(is_small && HasWholeLines(path_) ? kRest : kRecent);
    for (int look = 0; look < kMostLooks && !is_at_rest_; ++look) {
      std::this_thread::sleep_for(kRest);
      const std::optional<FileState> before = std::exchange(state_, StateOf(path_));
      is_at_rest_ = state_ == before && (is_older_than(kRecent) || HasWholeLines(path_));
    }
    is_at_rest_ |= is_small && HasWholeLines(path_);
  }

  const QByteArray path_;
  std::optional<FileState> state_;
  bool is_watched_ = false;
  bool is_at_rest_ = false;
  std::int64_t start_size_ = 0;
  std::optional<std::size_t> start_;
};

}  // namespace

bool ReadSteadily(const QStringList& paths, const std::function<void()>& read) {
  constexpr int kMostAttempts = 5;
  for (int attempt = 1; attempt <= kMostAttempts; ++attempt) {
    std::vector<WatchedFile> files;
    for (const QString& path : paths) files.emplace_back(path, attempt > 1);
    read();
    // Of several files one may have been read before they were replaced, and another afterwards.
    const bool are_of_one_time = files.size() == 1 || std::ranges::none_of(files, &WatchedFile::WasReplaced);
    const auto was_steady = [=](const WatchedFile& file) { return file.WasSteady(attempt == kMostAttempts); };
    if (are_of_one_time && std::ranges::all_of(files, was_steady)) return true;
  }
  return false;
}

}  // namespace qelora::recbrowse
