#pragma once

#include <libftdi1/ftdi.h>

#include <memory>

#include "drivers/boards/board.h"

namespace qelora::drivers {

/// The library's handle, which closes its chip when it ends.
using FtdiChip = std::unique_ptr<ftdi_context, decltype(&ftdi_free)>;

/// Each takes an open chip, and gives null when it cannot be set up.
std::unique_ptr<SerialBoard> MakeFtdiSerialBoard(FtdiChip chip);
std::unique_ptr<SpiBoard> MakeFtdiSpiBoard(FtdiChip chip);

BoardStatus WriteToChip(ftdi_context* chip, QByteArrayView bytes);
/// As `SerialBoard::Read`.
std::optional<std::size_t> ReadFromChip(ftdi_context* chip, std::span<char> buffer, std::chrono::milliseconds timeout);

}  // namespace qelora::drivers
