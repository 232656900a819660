#include "drivers/boards/ftdi_chip.h"

namespace qelora::drivers {

BoardStatus WriteToChip(ftdi_context* chip, QByteArrayView bytes) {
  const auto size = static_cast<int>(bytes.size());
  if (ftdi_write_data(chip, reinterpret_cast<const unsigned char*>(bytes.data()), size) == size)
    return BoardStatus::kOk;
  unsigned short modem_status = 0;
  return ftdi_poll_modem_status(chip, &modem_status) == 0 ? BoardStatus::kFailed : BoardStatus::kGone;
}

std::optional<std::size_t> ReadFromChip(ftdi_context* chip, std::span<char> buffer, std::chrono::milliseconds timeout) {
  const auto deadline = std::chrono::steady_clock::now() + timeout;
  // An idle chip answers each read with nothing when its latency timer runs out, which paces this loop.
  while (true) {
    const int size =
        ftdi_read_data(chip, reinterpret_cast<unsigned char*>(buffer.data()), static_cast<int>(buffer.size()));
    if (size < 0) return std::nullopt;
    if (size > 0 || std::chrono::steady_clock::now() >= deadline) return size;
  }
}

}  // namespace qelora::drivers
