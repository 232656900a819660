#pragma once

#include <QFile>

#include "platform/folders.h"

namespace qelora::test {

/// To the programs that start while it lives, all files lie on a share of Windows: a locked byte is out of reach for
/// all other open files. The test's target says `RUNS windows_share`.
class WindowsShare {
 public:
  WindowsShare() {
    qputenv("LD_PRELOAD", QFile::encodeName(platform::LibraryFolder() + "libqelora_windows_share.so"));
    // Else the address sanitizer refuses to start behind another library.
    qputenv("ASAN_OPTIONS", "verify_asan_link_order=0");
  }
  ~WindowsShare() { qunsetenv("LD_PRELOAD"); }
};

}  // namespace qelora::test
