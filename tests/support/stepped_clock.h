#pragma once

#include <QDir>
#include <QFile>
#include <QString>
#include <cstdio>
#include <stdexcept>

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
    // Else the address sanitizer refuses to start behind another library.
    qputenv("ASAN_OPTIONS", "verify_asan_link_order=0");
  }
  ~SteppedClock() { qunsetenv("LD_PRELOAD"); }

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
};

}  // namespace qelora::test
