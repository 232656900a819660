#include "support/serial/pseudo_terminal.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <stdexcept>

#include "support/home.h"

namespace qelora::test {

PseudoTerminal::PseudoTerminal(int flags) : far_end_(::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC | flags)) {
  char terminal[64];
  if (!far_end_ || ::unlockpt(far_end_.Get()) != 0 || ::ptsname_r(far_end_.Get(), terminal, sizeof(terminal)) != 0) {
    throw std::runtime_error("no pseudo-terminal");
  }
  near_end_ = platform::FileDescriptor(::open(terminal, O_RDWR | O_NOCTTY | O_CLOEXEC | flags));
  int number = 0;
  do {
    device_ = ScratchPath("tty" + QString::number(number++));
  } while (::symlink(terminal, qPrintable(device_)) != 0 && errno == EEXIST);
}

PseudoTerminal::~PseudoTerminal() {
  ::unlink(qPrintable(device_));
}

}  // namespace qelora::test
