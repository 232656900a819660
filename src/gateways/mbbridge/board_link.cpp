#include "gateways/mbbridge/board_link.h"

#include "drivers/boards/spi_link.h"
#include "formats/late_replies.h"
#include "platform/thread_priority.h"

namespace qelora::mbbridge {
namespace {

using namespace std::chrono_literals;
using drivers::BoardStatus;
using formats::ModbusStatus;

constexpr std::uint32_t kLeastLineWord = 150;
constexpr std::uint32_t kMostLineWord = 3'000'001;
constexpr std::uint32_t kUsualLineWord = 57'600;

constexpr std::size_t kMostRtuFrameBytes = 1600;
/// So many reads in a row without a byte end the wait for a reply.
constexpr int kSilentReads = 3;
constexpr int kMostBitsInByte = 11;
constexpr auto kRecoveryPause = 30ms;
constexpr auto kSpiReadyPatience = 5s;

/// An RTU frame; empty when the transfer does not fit the buffer.
QByteArrayView RtuFrame(const formats::ModbusTransfer& transfer, std::span<char> buffer) {
  return {buffer.data(), std::max(0, formats::BuildModbusRequest(transfer, buffer, formats::ModbusForm::kRtu))};
}

class SerialConversation {
 public:
  SerialConversation(std::shared_ptr<drivers::SerialBoard> board, LineWord line, const platform::Clock& clock)
      : board_(std::move(board)),
        baud_(line.Baud()),
        read_timeout_(static_cast<int>(100'000.0 / line.word + 5.5)),
        clock_(clock) {}

  bool operator()(SensorTransfer& transfer, const std::stop_token& stop) {
    if (transfer.reads_events) return Exchange(transfer, transfer.is_patient, stop);
    // Every sensor has a header there, and all other reads are of an even number of registers.
    const formats::ModbusTransfer check{transfer.node, formats::ModbusFunction::kReadHoldingRegisters, 0, 3};
    bool is_there = true;
    late_replies_.Exchange(transfer, check, [&](formats::ModbusTransfer& each) {
      if (&each == &transfer && transfer.asked != Time()) transfer.asked = clock_.Now();
      is_there = is_there && Exchange(each, transfer.is_patient, stop);
    });
    return is_there;
  }

 private:
  bool Exchange(formats::ModbusTransfer& transfer, bool is_patient, const std::stop_token& stop) {
    transfer.status = ModbusStatus::kNoReply;
    const QByteArrayView request = RtuFrame(transfer, buffer_);
    if (request.isEmpty()) return true;
    const BoardStatus sent = Send(request);
    if (sent != BoardStatus::kOk) return sent != BoardStatus::kGone;

    // A write returns before the request has left. After a bad reply the line is heard out, so that its rest does not
    // collide with the next request.
    std::chrono::milliseconds sending(request.size() * kMostBitsInByte * 1000 / baud_);
    const int most_silent =
        is_patient ? std::max(kSilentReads, static_cast<int>(kLatestReply / read_timeout_)) : kSilentReads;
    std::size_t received = 0;
    bool is_judged = false;
    for (int silent = 0; silent < most_silent && received < buffer_.size() && !stop.stop_requested();) {
      const auto size = board_->Read(std::span(buffer_).subspan(received), read_timeout_ + std::exchange(sending, 0ms));
      if (!size) return false;
      received += *size;
      silent = *size == 0 ? silent + 1 : 0;
      is_judged = is_judged || formats::ParseRtuReply(QByteArrayView(buffer_).first(received),
                                                      formats::RtuCarrier::kSerial, transfer);
      if (transfer.status == ModbusStatus::kGood) break;
    }
    return true;
  }

  BoardStatus Send(QByteArrayView request) const {
    board_->DiscardInput();  // A reply that came too late must not pass for the next.
    if (const BoardStatus status = board_->Write(request); status != BoardStatus::kFailed) return status;
    board_->Recover();
    clock_.SleepFor(kRecoveryPause);
    return board_->Write(request);
  }

  std::shared_ptr<drivers::SerialBoard> board_;
  int baud_;
  std::chrono::milliseconds read_timeout_;
  const platform::Clock& clock_;
  formats::LateReplies late_replies_{clock_};
  std::array<char, kMostRtuFrameBytes> buffer_ = {};
};

class SpiConversation {
 public:
  SpiConversation(std::unique_ptr<drivers::SpiBoard> board, const platform::Clock& clock)
      : link_(std::make_shared<drivers::SpiLink>(std::move(board), clock)) {}

  bool operator()(SensorTransfer& transfer, const std::stop_token& stop) {
    static std::atomic<std::uint32_t> frames_sent = 0;
    transfer.status = ModbusStatus::kNoReply;
    frame_.length =
        static_cast<std::uint16_t>(RtuFrame(transfer, std::span(frame_.data).first(kMostRtuFrameBytes)).size());
    if (frame_.length == 0) return true;
    frame_ = {.counter = frames_sent++, .length = frame_.length, .data = frame_.data, .parameters = frame_.parameters};

    const BoardStatus status = link_->Exchange(frame_, kSpiReadyPatience, stop);
    if (status == BoardStatus::kOk) formats::ParseRtuReply(frame_.Data(), formats::RtuCarrier::kSpi, transfer);
    return status != BoardStatus::kGone;
  }

 private:
  std::shared_ptr<drivers::SpiLink> link_;
  /// The last one, whose parameters go back to the board.
  formats::BoardFrame frame_;
};

}  // namespace

std::optional<LineWord> LineWord::FromStored(std::uint32_t word) {
  if (word > kMostLineWord) return std::nullopt;
  return LineWord{word < kLeastLineWord ? kUsualLineWord : word};
}

std::optional<LineWord> LineWord::Of(int baud, int parity) {
  const std::uint32_t word = (static_cast<std::uint32_t>(baud) & ~1u) | static_cast<std::uint32_t>(parity & 1);
  if (parity != (parity & 1) || word < kLeastLineWord) return std::nullopt;
  return FromStored(word);
}

BoardExchange SerialExchange(std::shared_ptr<drivers::SerialBoard> board, LineWord line, const platform::Clock& clock) {
  return SerialConversation(std::move(board), line, clock);
}

BoardExchange SpiExchange(std::unique_ptr<drivers::SpiBoard> board, const platform::Clock& clock) {
  return SpiConversation(std::move(board), clock);
}

BoardLink::BoardLink(BoardExchange exchange, std::function<void()> on_reply)
    : exchange_(std::move(exchange)),
      on_reply_(std::move(on_reply)),
      thread_(std::bind_front(&BoardLink::Serve, this)) {}

void BoardLink::Send(const SensorTransfer& request) {
  transfer_ = request;
  {
    const std::lock_guard lock(mutex_);
    step_ = Step::kSent;
  }
  sent_.notify_one();
}

std::optional<SensorTransfer> BoardLink::TakeReply() {
  if (step_ != Step::kAnswered) return std::nullopt;
  step_ = Step::kFree;
  return transfer_;
}

void BoardLink::Serve(const std::stop_token& stop) {
  platform::RaiseThreadPriority();
  while (!is_broken_) {
    if (std::unique_lock lock(mutex_); !sent_.wait(lock, stop, [this] { return step_ == Step::kSent; })) return;
    is_broken_ = !exchange_(transfer_, stop);
    step_ = Step::kAnswered;
    on_reply_();
  }
}

}  // namespace qelora::mbbridge
