#include "simulator/sensors/simulated_board.h"

#include <asm/termbits.h>
#include <fcntl.h>
#include <sys/ioctl.h>

#include <QFile>
#include <algorithm>

#include "formats/board_frame.h"
#include "platform/network.h"
#include "simulator/sensors/card_image.h"

namespace qelora::simulator {
namespace {

using drivers::BoardStatus;

/// What both kinds of RS-485 line have from their board.
class RigSerialBoard : public drivers::SerialBoard {
 public:
  explicit RigSerialBoard(std::shared_ptr<SimulatedBoard> board) : board_(std::move(board)) {}

  std::optional<std::uint32_t> ReadUserWord() override { return board_->line_word; }
  bool WriteUserWord(std::uint32_t word) override {
    board_->line_word = word;
    return board_->is_plugged;
  }
  void Recover() override { DiscardInput(); }

 protected:
  const std::shared_ptr<SimulatedBoard> board_;
};

/// A line to simulated sensors, on which bytes take as long as on a real one.
class SensorLine : public RigSerialBoard {
 public:
  using RigSerialBoard::RigSerialBoard;

  bool SetLine(int baud, bool odd_parity) override {
    byte_time_ = std::chrono::nanoseconds(std::chrono::seconds(odd_parity ? 11 : 10)) / baud;
    return true;
  }

  BoardStatus Write(QByteArrayView bytes) override {
    board_->clock().SleepFor(byte_time_ * bytes.size());
    unread_ += board_->Answer(bytes, formats::RtuCarrier::kSerial);
    return board_->is_plugged ? BoardStatus::kOk : BoardStatus::kGone;
  }

  std::optional<std::size_t> Read(std::span<char> buffer, std::chrono::milliseconds timeout) override {
    const qsizetype size = std::min<qsizetype>(unread_.size(), std::ssize(buffer));
    board_->clock().SleepFor(size == 0 ? timeout : byte_time_ * size);
    std::copy_n(unread_.begin(), size, buffer.begin());
    unread_.remove(0, size);
    return board_->is_plugged ? std::optional(size) : std::nullopt;
  }

  void DiscardInput() override { unread_.clear(); }

 private:
  std::chrono::nanoseconds byte_time_{};
  QByteArray unread_;
};

/// A serial device of the computer, at whose far end an outside slave answers.
class DeviceLine : public RigSerialBoard {
 public:
  DeviceLine(std::shared_ptr<SimulatedBoard> board, platform::FileDescriptor device)
      : RigSerialBoard(std::move(board)), device_(std::move(device)) {}

  bool SetLine(int baud, bool odd_parity) override {
    termios2 settings{};
    settings.c_cflag = BOTHER | CS8 | CREAD | CLOCAL | (odd_parity ? PARENB | PARODD : 0);
    settings.c_ispeed = settings.c_ospeed = baud;
    settings.c_cc[VMIN] = 1;
    return ::ioctl(device_.Get(), TCSETS2, &settings) == 0;
  }

  BoardStatus Write(QByteArrayView bytes) override {
    const ssize_t written = ::write(device_.Get(), bytes.data(), bytes.size());
    if (written == bytes.size()) return BoardStatus::kOk;
    return written >= 0 || errno == EAGAIN ? BoardStatus::kFailed : BoardStatus::kGone;
  }

  std::optional<std::size_t> Read(std::span<char> buffer, std::chrono::milliseconds timeout) override {
    if (!platform::WaitForEvents(device_.Get(), POLLIN, platform::DeadlineIn(timeout), {})) return 0;
    const ssize_t size = ::read(device_.Get(), buffer.data(), buffer.size());
    if (size < 0 && errno == EAGAIN) return 0;
    return size > 0 ? std::optional(size) : std::nullopt;
  }

  void DiscardInput() override { ::ioctl(device_.Get(), TCFLSH, TCIFLUSH); }
  void Recover() override { ::ioctl(device_.Get(), TCFLSH, TCIOFLUSH); }

 private:
  platform::FileDescriptor device_;
};

/// The controller of an SPI board. It stays busy after a damaged frame in either direction, until it is reset.
class SpiController : public drivers::SpiBoard {
 public:
  explicit SpiController(std::shared_ptr<SimulatedBoard> board) : board_(std::move(board)) {}

  BoardStatus Write(QByteArrayView bytes) override {
    answer_ = platform::FromBytes<formats::BoardFrame>(bytes);
    is_stuck_ = is_stuck_ || !answer_.IsIntact();
    is_ready_ = !is_stuck_ && AnswerFrame();
    answer_.Seal();
    if (is_ready_) DamageIfDue();
    return Status();
  }

  BoardStatus Read(std::span<char> buffer) override {
    if (buffer.size() != sizeof answer_ || !std::exchange(is_ready_, false)) return BoardStatus::kFailed;
    std::ranges::copy(platform::BytesOf(answer_), buffer.begin());
    return Status();
  }

  void SetReset(bool) override { is_ready_ = is_stuck_ = false; }
  std::optional<bool> IsReady() override { return board_->is_plugged ? std::optional(is_ready_) : std::nullopt; }

 private:
  bool AnswerFrame() {
    if (answer_.command != formats::BoardCommand::kModbus) return AnswerFromCardImage(board_->spec().card, answer_);
    answer_.SetData(board_->Answer(answer_.Data(), formats::RtuCarrier::kSpi));
    return true;
  }

  void DamageIfDue() {
    if (board_->spec().damage_every == 0 || ++sound_answers_ < board_->spec().damage_every) return;
    answer_.data[answer_.length / 2] ^= 1;
    sound_answers_ = 0;
    is_stuck_ = true;
  }

  BoardStatus Status() const { return board_->is_plugged ? BoardStatus::kOk : BoardStatus::kGone; }

  const std::shared_ptr<SimulatedBoard> board_;
  formats::BoardFrame answer_;
  bool is_ready_ = false;
  bool is_stuck_ = false;
  int sound_answers_ = 0;
};

}  // namespace

SimulatedBoard::SimulatedBoard(BoardSpec spec, const platform::Clock& clock)
    : line_word(spec.line_word), spec_(std::move(spec)), clock_(clock) {
  for (const SmartSensorSpec& sensor : spec_.sensors) sensors_.emplace_back(sensor, clock);
}

std::unique_ptr<drivers::SerialBoard> SimulatedBoard::OpenSerial() {
  if (spec_.info.kind != drivers::BoardKind::kRs485) return nullptr;
  if (spec_.device.isEmpty()) return std::make_unique<SensorLine>(shared_from_this());
  platform::FileDescriptor device(::open(QFile::encodeName(spec_.device), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC));
  return device ? std::make_unique<DeviceLine>(shared_from_this(), std::move(device)) : nullptr;
}

std::unique_ptr<drivers::SpiBoard> SimulatedBoard::OpenSpi() {
  return spec_.info.kind == drivers::BoardKind::kSpi ? std::make_unique<SpiController>(shared_from_this()) : nullptr;
}

QByteArray SimulatedBoard::Answer(QByteArrayView request, formats::RtuCarrier carrier) {
  const std::lock_guard lock(mutex_);
  QByteArray replies;
  for (SmartSensor& sensor : sensors_) replies += sensor.Answer(request, carrier);
  return replies;
}

}  // namespace qelora::simulator
