#include <QByteArray>

#include "drivers/boards/ftdi_chip.h"

namespace qelora::drivers {
namespace {

constexpr int kSpiLatencyMs = 1;
constexpr std::chrono::milliseconds kSpiReadTimeout{1000};

// The chip's low pins.
constexpr int kClockPin = 0x01;
constexpr int kDataOutPin = 0x02;
constexpr int kChipSelectPin = 0x08;
constexpr int kSpiOutputs = kClockPin | kDataOutPin | kChipSelectPin;
// Its high pins.
constexpr int kReadyPin = 0x04;
constexpr int kResetPin = 0x20;

// Mode 2: the clock rests high, data change at its rising edge and are taken at its falling one.
constexpr int kClockBytesOut = MPSSE_DO_WRITE;
constexpr int kClockBytesIn = MPSSE_DO_READ | MPSSE_READ_NEG;

QByteArray MpsseCommand(std::initializer_list<int> bytes) {
  QByteArray command;
  for (const int byte : bytes) command += static_cast<char>(byte);
  return command;
}

/// Asserts chip select, which is active low, and starts a transfer.
QByteArray MpsseTransfer(int opcode, qsizetype size) {
  const auto last = static_cast<int>(size - 1);
  return MpsseCommand({SET_BITS_LOW, kClockPin, kSpiOutputs, opcode, last, last >> 8});
}

class FtdiSpiBoard : public SpiBoard {
 public:
  explicit FtdiSpiBoard(FtdiChip chip) : chip_(std::move(chip)) {}

  BoardStatus Write(QByteArrayView bytes) override {
    return WriteToChip(chip_.get(), MpsseTransfer(kClockBytesOut, bytes.size()).append(bytes));
  }

  BoardStatus Read(std::span<char> buffer) override {
    return Ask(MpsseTransfer(kClockBytesIn, std::ssize(buffer)), buffer);
  }

  void SetReset(bool asserted) override {
    WriteToChip(chip_.get(), MpsseCommand({SET_BITS_HIGH, asserted ? kResetPin : 0, kResetPin}));
  }

  std::optional<bool> IsReady() override {
    char pins = 0;
    if (Ask(MpsseCommand({GET_BITS_HIGH}), {&pins, 1}) == BoardStatus::kGone) return std::nullopt;
    return (pins & kReadyPin) != 0;
  }

 private:
  BoardStatus Ask(const QByteArray& command, std::span<char> answer) {
    const BoardStatus status = WriteToChip(chip_.get(), command + MpsseCommand({SEND_IMMEDIATE}));
    while (status == BoardStatus::kOk && !answer.empty()) {
      const std::optional<std::size_t> size = ReadFromChip(chip_.get(), answer, kSpiReadTimeout);
      if (!size) return BoardStatus::kGone;
      if (*size == 0) {
        ftdi_tciflush(chip_.get());  // The rest must not pass for the next answer.
        return BoardStatus::kFailed;
      }
      answer = answer.subspan(*size);
    }
    return status;
  }

  FtdiChip chip_;
};

}  // namespace

std::unique_ptr<SpiBoard> MakeFtdiSpiBoard(FtdiChip chip) {
  // Without the division by 5, the divisor 0 gives 30 MHz.
  const QByteArray set_up = MpsseCommand({DIS_DIV_5, TCK_DIVISOR, 0, 0, LOOPBACK_END, SET_BITS_LOW,
                                          kClockPin | kChipSelectPin, kSpiOutputs, SET_BITS_HIGH, 0, 0});
  if (ftdi_set_latency_timer(chip.get(), kSpiLatencyMs) != 0 || ftdi_set_bitmode(chip.get(), 0, BITMODE_RESET) != 0 ||
      ftdi_set_bitmode(chip.get(), 0, BITMODE_MPSSE) != 0 || ftdi_tcioflush(chip.get()) != 0 ||
      WriteToChip(chip.get(), set_up) != BoardStatus::kOk) {
    return nullptr;
  }
  return std::make_unique<FtdiSpiBoard>(std::move(chip));
}

}  // namespace qelora::drivers
