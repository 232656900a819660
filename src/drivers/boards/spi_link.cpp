#include "drivers/boards/spi_link.h"

#include "platform/bytes.h"

namespace qelora::drivers {
namespace {

constexpr std::chrono::milliseconds kResetStep{10};
constexpr std::chrono::microseconds kReadyPollStep{250};

}  // namespace

SpiLink::SpiLink(std::unique_ptr<SpiBoard> board, const platform::Clock& clock)
    : board_(std::move(board)), clock_(clock) {
  ResetPulse();
}

BoardStatus SpiLink::Exchange(formats::BoardFrame& frame, platform::Clock::Duration patience,
                              const std::stop_token& stop) {
  BoardStatus status = SendFrame(frame);
  if (status == BoardStatus::kOk) status = WaitReady(patience, stop);
  if (status == BoardStatus::kOk) status = ReceiveFrame(frame);
  if (status == BoardStatus::kFailed) ResetPulse();
  return status;
}

void SpiLink::ResetPulse() {
  for (const bool asserted : {true, false}) {
    clock_.SleepFor(kResetStep);
    board_->SetReset(asserted);
  }
  clock_.SleepFor(kResetStep);
}

BoardStatus SpiLink::WaitReady(platform::Clock::Duration patience, const std::stop_token& stop) {
  const auto deadline = clock_.Now() + patience;
  while (true) {
    const std::optional<bool> ready = board_->IsReady();
    if (!ready) return BoardStatus::kGone;
    if (*ready) return BoardStatus::kOk;
    if (clock_.Now() > deadline || !clock_.SleepFor(kReadyPollStep, stop)) return BoardStatus::kFailed;
  }
}

BoardStatus SpiLink::SendFrame(formats::BoardFrame& frame) {
  frame.Seal();
  return board_->Write(platform::BytesOf(frame));
}

BoardStatus SpiLink::ReceiveFrame(formats::BoardFrame& frame) {
  formats::BoardFrame answer;
  const BoardStatus status = board_->Read({reinterpret_cast<char*>(&answer), sizeof answer});
  if (status != BoardStatus::kOk) return status;
  if (!answer.IsIntact()) return BoardStatus::kFailed;
  frame = answer;
  return frame.HasValidLength() ? BoardStatus::kOk : BoardStatus::kFailed;
}

}  // namespace qelora::drivers
