#include "recording/writer/disk_cleaner.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <QDir>
#include <QFile>
#include <algorithm>
#include <cerrno>
#include <csignal>
#include <utility>

#include "platform/file_descriptor.h"
#include "platform/file_lock.h"

namespace qelora::writer {
namespace {

using namespace std::chrono_literals;

constexpr auto kLookPeriod = 100ms;
/// Twice the longest time between two commits of a file system.
constexpr auto kLongestLag = 60s;
constexpr int kMostAtOnce = 10'000;

/// Shares of the deleted bytes. Some files are stored compressed, and a running record takes space meanwhile.
constexpr double kShownShare = 0.5;
constexpr double kLeastShownShare = 0.1;

QString ParentOf(const QString& folder) {
  return QDir::cleanPath(folder + "/..");
}

QStringList FilesIn(const QString& folder) {
  QStringList paths;
  for (const QString& name : QDir(folder).entryList(QDir::Files | QDir::Hidden)) paths << folder + '/' + name;
  return paths;
}

/// There a lease is refused for most files, whether they are open or not.
bool IsOnNetworkShare(int file) {
  struct statfs disk {};
  if (::fstatfs(file, &disk) != 0) return false;
  const auto type = static_cast<std::uint32_t>(disk.f_type);
  return type == NFS_SUPER_MAGIC || type == CIFS_SUPER_MAGIC || type == SMB2_SUPER_MAGIC;
}

/// By any program of this computer, or by one that locks its files, as recorders do, on any.
bool IsOpenElsewhere(const QString& path) {
  const platform::FileDescriptor file(::open(QFile::encodeName(path), O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
  if (!file) return false;
  if (platform::IsByteLocked(file.Get(), platform::kWholeFile)) return true;
  if (IsOnNetworkShare(file.Get())) return false;
  // A lease is only given on a file that nobody else has open. Whoever opens it this very moment waits for us, and the
  // signal that tells of it must be a harmless one.
  ::fcntl(file.Get(), F_SETSIG, SIGURG);
  return ::fcntl(file.Get(), F_SETLEASE, F_WRLCK) != 0 && errno == EAGAIN;
}

struct FileSize {
  double bytes = 0;
  bool is_linked = false;  ///< It has another name, so that its deletion frees nothing.
};

FileSize SizeOf(const QString& path) {
  struct stat status;
  if (::lstat(QFile::encodeName(path), &status) != 0) return {};
  constexpr double kBytesPerBlock = 512;
  return {std::max<double>(status.st_size, kBytesPerBlock * status.st_blocks), status.st_nlink > 1};
}

/// Else it is a folder of notes, say, which takes no room to speak of.
bool HoldsSamples(const QStringList& files) {
  return std::ranges::any_of(files, [](const QString& file) { return file.endsWith(".ana", Qt::CaseInsensitive); });
}

bool WouldFreeNothing(const QStringList& files) {
  double linked_bytes = 0;
  double own_bytes = 0;
  for (const QString& file : files) {
    const FileSize size = SizeOf(file);
    (size.is_linked ? linked_bytes : own_bytes) += size.bytes;
  }
  return own_bytes < kLeastShownShare * linked_bytes;
}

}  // namespace

void DiskCleaner::FreeUp(const QString& running_folder, const Room& room, platform::Clock::Duration patience,
                         const std::stop_token& stop) {
  const std::lock_guard lock(mutex_);
  // Bytes are counted instead of the level, since the running record lowers that with what it was given room for.
  double missing_bytes = room.wanted_bytes - room.free_bytes;
  if (missing_bytes <= 0) return awaited_.reset();
  const QString disk_folder = ParentOf(running_folder);
  if (awaited_) {
    const bool was_watched = awaited_->is_held || out_.clock.Now() < awaited_->moment + kLongestLag;
    if (!was_watched || ParentOf(awaited_->last_folder) != disk_folder) awaited_.reset();
  }
  if (awaited_) {
    awaited_->Look(room.free_bytes);
    missing_bytes += awaited_->risen_bytes;  // It is about to be counted whole.
  }
  QStringList records = order_.OlderThan(running_folder);
  const auto is_single = [this](const QString& folder) { return single_.HasName(QFileInfo(folder).fileName()); };
  const bool spares_any = records.removeIf(is_single) > 0;
  const auto deadline = out_.clock.Now() + patience;
  while (missing_bytes > 0 && !stop.stop_requested()) {
    if (!awaited_ && records.isEmpty() && spares_any) {
      return WarnOnce("На диске мало места для серии: старых записей серий больше нет, а одиночные не удаляются.");
    }
    if (!awaited_ && !DeleteOldest(records, missing_bytes, stop)) return;
    const std::optional<double> freed_bytes = AwaitSpace(disk_folder, deadline, stop);
    if (!freed_bytes) return;
    missing_bytes -= *freed_bytes;
  }
}

void DiskCleaner::Deletion::Look(double free_now_bytes) {
  free_bytes = free_now_bytes;
  lowest_free_bytes = std::min(lowest_free_bytes, free_now_bytes);
  risen_bytes = std::max(risen_bytes, free_now_bytes - lowest_free_bytes);
}

bool DiskCleaner::DeleteOldest(QStringList& records, double missing_bytes, const std::stop_token& stop) {
  if (records.isEmpty()) return false;
  const std::optional<DiskSpace> disk = out_.measure(ParentOf(records.front()));
  if (!disk) return false;
  Deletion deletion{.free_bytes = disk->free_bytes, .lowest_free_bytes = disk->free_bytes};
  bool any_is_open = false;
  for (int count = 0; !records.isEmpty() && count < most_at_once_ && deletion.bytes < missing_bytes;) {
    if (stop.stop_requested()) break;
    const QString folder = records.front();
    const QStringList files = FilesIn(folder);
    const bool is_open = std::ranges::any_of(files, IsOpenElsewhere);
    any_is_open |= is_open;
    if (!is_open && HoldsSamples(files) && !undeletable_.contains(folder)) {
      if (WouldFreeNothing(files)) {
        WarnOfHeldSpace(folder);
        return false;
      }
      const double bytes_before = deletion.bytes;
      bool deleted_any = false;
      for (const QString& file : files) {
        const FileSize size = SizeOf(file);
        if (!QFile::remove(file)) continue;
        deleted_any = true;
        if (!size.is_linked) deletion.bytes += size.bytes;
      }
      if (!QDir().rmdir(folder)) undeletable_.insert(folder);
      if (deleted_any) out_.deleted(folder);
      if (deletion.bytes > bytes_before) {
        ++count;
        deletion.last_folder = folder;
      }
    }
    records.removeFirst();
  }
  if (deletion.bytes <= 0) {
    if (any_is_open) WarnOnce("Старые записи не удаляются: их файлы открыты в других программах.");
    return false;
  }
  deletion.moment = out_.clock.Now();
  awaited_ = deletion;
  return true;
}

std::optional<double> DiskCleaner::AwaitSpace(const QString& folder, platform::Clock::SteadyTime deadline,
                                              const std::stop_token& stop) {
  Deletion& deletion = *awaited_;
  const auto freed = [&](double bytes) {
    awaited_.reset();
    most_at_once_ = std::min(2 * most_at_once_, kMostAtOnce);
    return bytes;
  };
  while (true) {
    const bool is_late = out_.clock.Now() >= deletion.moment + kLongestLag;
    if (const std::optional<DiskSpace> disk = out_.measure(folder)) {
      const double fallen_bytes = deletion.free_bytes - disk->free_bytes;
      if (!is_late) deletion.fallen_bytes = std::max(deletion.fallen_bytes, fallen_bytes);
      deletion.Look(disk->free_bytes);
    }
    if (deletion.risen_bytes >= kShownShare * deletion.bytes) return freed(deletion.bytes);
    if (is_late) {
      if (deletion.risen_bytes >= kLeastShownShare * deletion.bytes) return freed(deletion.risen_bytes);
      if (deletion.fallen_bytes >= kShownShare * deletion.bytes) return freed(deletion.bytes);
      most_at_once_ = 1;
      deletion.is_held = true;
      WarnOfHeldSpace(deletion.last_folder);
      return std::nullopt;
    }
    if (out_.clock.Now() >= deadline || !out_.clock.SleepFor(kLookPeriod, stop)) return std::nullopt;
  }
}

void DiskCleaner::WarnOfHeldSpace(const QString& folder) {
  WarnOnce(QString("Старые записи больше не удаляются: это не освобождает диск. Файлы записи %1 удерживает резервная "
                   "копия или снимок диска.")
               .arg(folder));
}

void DiskCleaner::WarnOnce(const QString& text) {
  if (std::exchange(last_warning_, text) != text) out_.warn(text);
}

}  // namespace qelora::writer
