#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

#include "drivers/boards/board.h"
#include "gateways/mbbridge/interface_entry.h"

namespace qelora::mbbridge {

/// The setting of an RS-485 line, as a board keeps it: the baud rate, with odd parity in bit 0.
struct LineWord {
  /// Empty when the word is out of range. An unset one gives the usual setting.
  static std::optional<LineWord> FromStored(std::uint32_t word);
  /// Empty when a board would not open with just this setting.
  static std::optional<LineWord> Of(int baud, int parity);

  int Baud() const { return static_cast<int>(word & ~1u); }
  int Parity() const { return static_cast<int>(word & 1); }

  std::uint32_t word = 0;
};

/// Carries out one transfer and gives it its status, waiting as long as that takes. False when the board is gone.
using BoardExchange = std::function<bool(SensorTransfer&, const std::stop_token&)>;

BoardExchange SerialExchange(std::shared_ptr<drivers::SerialBoard> board, LineWord line, const platform::Clock& clock);
BoardExchange SpiExchange(std::unique_ptr<drivers::SpiBoard> board, const platform::Clock& clock);

/// An open board with the thread that waits on it.
class BoardLink : public InterfaceLink {
 public:
  /// `on_reply` is called on that thread.
  BoardLink(BoardExchange exchange, std::function<void()> on_reply);

  bool IsFree() const override { return step_ == Step::kFree && !is_broken_; }
  bool IsBroken() const override { return is_broken_; }
  void Send(const SensorTransfer& request) override;
  std::optional<SensorTransfer> TakeReply() override;

 private:
  /// The transfer is the board thread's while it is kSent, and else the engine's.
  enum class Step { kFree, kSent, kAnswered };

  void Serve(const std::stop_token& stop);

  const BoardExchange exchange_;
  const std::function<void()> on_reply_;
  std::mutex mutex_;
  std::condition_variable_any sent_;
  std::atomic<Step> step_ = Step::kFree;
  std::atomic<bool> is_broken_ = false;
  SensorTransfer transfer_;
  std::jthread thread_;
};

}  // namespace qelora::mbbridge
