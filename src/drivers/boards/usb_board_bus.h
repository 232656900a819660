#pragma once

#include <memory>

#include "drivers/boards/board.h"

namespace qelora::drivers {

/// The real boards: USB devices 7A3C:3820 and no others, since opening a serial adapter takes it from its program.
/// Null when USB cannot be used.
std::unique_ptr<BoardBus> OpenUsbBoardBus();

}  // namespace qelora::drivers
