#pragma once

#include <QByteArrayView>
#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "drivers/boards/spi_link.h"

namespace qelora::devhub::card {

inline constexpr int kDrives = 8;
inline constexpr int kSectorBytes = 512;

/// The sectors of the memory cards behind SPI boards; drive n is the n-th such board. One thread at a time may use it.
class CardLink {
 public:
  using BusOpener = std::function<std::unique_ptr<drivers::BoardBus>()>;

  /// The bus is not opened before the first card is.
  explicit CardLink(BusOpener open_bus, const platform::Clock& clock = platform::SystemClock())
      : open_bus_(std::move(open_bus)), clock_(clock) {}

  /// Opens the board anew and resets its card.
  [[nodiscard]] bool CardOpen(int drive);
  /// Any number of whole sectors. Nothing is tried twice.
  [[nodiscard]] bool CardReadSectors(int drive, std::span<char> buffer, std::uint32_t first_sector);
  [[nodiscard]] bool CardWriteSectors(int drive, QByteArrayView data, std::uint32_t first_sector);

 private:
  /// The answer to one frame.
  std::optional<formats::BoardFrame> Exchange(int drive, formats::BoardCommand command, QByteArrayView data,
                                              std::uint32_t first_sector);

  const BusOpener open_bus_;
  const platform::Clock& clock_;
  std::array<std::optional<drivers::SpiLink>, kDrives> links_;
  std::uint32_t sequence_ = 0;
};

}  // namespace qelora::devhub::card
