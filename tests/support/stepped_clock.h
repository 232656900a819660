#pragma once

#include <fcntl.h>
#include <semaphore.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QString>
#include <cstdio>
#include <stdexcept>

#include "platform/file_descriptor.h"
#include "support/home.h"

namespace qelora::test {

/// A wall clock that the test can step, for the programs that start while the object lives. The real clock and the
/// test's own stay as they are.
class SteppedClock {
 public:
  SteppedClock() {
    Set(0);
    qputenv("LD_PRELOAD", Library());
    qputenv("FAKETIME_TIMESTAMP_FILE", QFile::encodeName(path_));
    qputenv("FAKETIME_NO_CACHE", "1");
    qputenv("FAKETIME_DONT_FAKE_MONOTONIC", "1");
    qputenv("NO_FAKE_STAT", "1");
    // Each program would make its own, and leave them behind when it is killed.
    ::sem_close(::sem_open(shared_, O_CREAT, S_IRUSR | S_IWUSR, 1));
    const platform::FileDescriptor memory(::shm_open(shared_, O_CREAT | O_RDWR, S_IRUSR | S_IWUSR));
    constexpr off_t kMoreThanItUses = 4096;
    if (::ftruncate(memory.Get(), kMoreThanItUses) != 0) throw std::runtime_error("no shared memory");
    qputenv("FAKETIME_SHARED", shared_ + ' ' + shared_);
    // Else the address sanitizer refuses to start behind another library.
    qputenv("ASAN_OPTIONS", "verify_asan_link_order=0");
  }
  ~SteppedClock() {
    qunsetenv("LD_PRELOAD");
    ::sem_unlink(shared_);
    ::shm_unlink(shared_);
  }

  /// How far it is ahead of the real clock from now on.
  void Set(int ahead_s) const {
    const QString aside = WriteFile(path_ + ".new", QString::asprintf("%+d\n", ahead_s).toLatin1());
    std::rename(QFile::encodeName(aside), QFile::encodeName(path_));
  }

 private:
  static QByteArray Library() {
    for (const QFileInfo& folder : QDir("/usr/lib").entryInfoList({"*-linux-*"}, QDir::Dirs)) {
      const QString library = folder.filePath() + "/faketime/libfaketimeMT.so.1";
      if (QFile::exists(library)) return QFile::encodeName(library);
    }
    throw std::runtime_error("libfaketime is not installed");
  }

  const QString path_ = ScratchPath("clock");
  /// The name of the semaphore and of the memory that the library shares between programs.
  const QByteArray shared_ = "/qelora-clock-" + QByteArray::number(::getpid());
};

}  // namespace qelora::test
