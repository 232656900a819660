#pragma once

#include <memory>
#include <stop_token>

#include "drivers/boards/board.h"
#include "formats/board_frame.h"
#include "platform/clock.h"

namespace qelora::drivers {

/// Exchanges frames with the controller of an SPI board. Every failure is followed by a reset pulse.
class SpiLink {
 public:
  /// Begins with a reset pulse.
  SpiLink(std::unique_ptr<SpiBoard> board, const platform::Clock& clock);

  /// Seals and sends the frame, waits until the board is ready, and replaces the frame with an intact answer. That
  /// fails too when the answer's length is not valid.
  BoardStatus Exchange(formats::BoardFrame& frame, platform::Clock::Duration patience,
                       const std::stop_token& stop = {});

 private:
  void ResetPulse();
  BoardStatus WaitReady(platform::Clock::Duration patience, const std::stop_token& stop);
  BoardStatus SendFrame(formats::BoardFrame& frame);
  BoardStatus ReceiveFrame(formats::BoardFrame& frame);

  std::unique_ptr<SpiBoard> board_;
  const platform::Clock& clock_;
};

}  // namespace qelora::drivers
