#pragma once

// The USB boards through which smart sensors are reached. One thread at a time may use a bus or a board.

#include <QByteArrayView>
#include <QString>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace qelora::drivers {

enum class BoardKind { kRs485, kSpi, kOther };

struct BoardInfo {
  BoardKind kind = BoardKind::kOther;
  QString description;
  QString serial;
  int location = 0;  ///< Differs between boards, and when a board is plugged in again.

  bool operator==(const BoardInfo&) const = default;
};

enum class BoardStatus {
  kOk,
  kFailed,  ///< Also a short transfer. The next one may work.
  kGone,    ///< The board will not work again until it is opened anew.
};

/// An RS-485 line with 8 data bits and one stop bit.
class SerialBoard {
 public:
  virtual ~SerialBoard() = default;

  /// The four bytes that the board keeps for its user in its EEPROM.
  virtual std::optional<std::uint32_t> ReadUserWord() = 0;
  virtual bool WriteUserWord(std::uint32_t word) = 0;

  virtual bool SetLine(int baud, bool odd_parity) = 0;
  virtual BoardStatus Write(QByteArrayView bytes) = 0;
  /// Waits for bytes, and returns how many it stored: 0 when the time ran out. Empty when the board is gone.
  virtual std::optional<std::size_t> Read(std::span<char> buffer, std::chrono::milliseconds timeout) = 0;
  /// Drops what was received and not read.
  virtual void DiscardInput() = 0;
  /// Empties both directions and restarts the port, after a failed write.
  virtual void Recover() = 0;
};

/// The SPI bus to a board's controller, with that controller's reset and ready lines.
class SpiBoard {
 public:
  virtual ~SpiBoard() = default;

  virtual BoardStatus Write(QByteArrayView bytes) = 0;
  /// Fills the whole buffer.
  virtual BoardStatus Read(std::span<char> buffer) = 0;
  virtual void SetReset(bool asserted) = 0;
  /// Empty when the board is gone.
  virtual std::optional<bool> IsReady() = 0;
};

class BoardBus {
 public:
  virtual ~BoardBus() = default;

  virtual std::vector<BoardInfo> List() = 0;
  /// Whether a board has come or gone since the last call. It does not wait.
  virtual bool TakeChange() = 0;

  /// Null when the board is gone, taken, or of the other kind. A board may outlive its bus.
  virtual std::unique_ptr<SerialBoard> OpenSerial(const BoardInfo& board) = 0;
  virtual std::unique_ptr<SpiBoard> OpenSpi(const BoardInfo& board) = 0;
};

}  // namespace qelora::drivers
