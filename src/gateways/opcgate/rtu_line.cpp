#include "gateways/opcgate/rtu_line.h"

#include <QDeadlineTimer>

#include "platform/waiting.h"

namespace qelora::opcgate {
namespace {

using namespace std::chrono_literals;
using formats::ModbusStatus;

/// With its start bit and two stop bits.
constexpr int kBitsOfAByte = 11;
/// Slave, function, byte count and CRC. So long is also a refusal.
constexpr int kReplyFrameBytes = 5;
/// Then the slave's tags are no longer good, though it may still answer.
constexpr auto kShownSilence = 2500ms;

}  // namespace

void RtuLine::Exchange(formats::ModbusTransfer& transfer, Reader::Duration patience) {
  char request[16];
  const int request_bytes = formats::BuildModbusRequest(transfer, request, formats::ModbusForm::kRtu);
  const int data_bytes =
      formats::ReadsBits(transfer.function) ? (transfer.register_count + 7) / 8 : 2 * transfer.register_count;
  const auto line_time = TimeOf(request_bytes + kReplyFrameBytes + data_bytes);
  const auto longest_time = std::chrono::ceil<std::chrono::milliseconds>(patience) + line_time;

  slave_ = request[0];
  more_.clear();
  port_.Read();
  if (!port_.Write({request, request_bytes}, longest_time)) return;
  const QDeadlineTimer deadline(longest_time);
  const QDeadlineTimer silence(kShownSilence);
  // No line brings the whole answer sooner, and each piece of it would wake the thread.
  platform::SleepUnlessStopped(line_time, stop_);
  QByteArray received;
  while (!formats::ParseRtuReply(received, formats::RtuCarrier::kSerial, transfer)) {
    QByteArray piece = port_.Read(1ms * std::min(silence, deadline).remainingTime());
    if (piece.isEmpty() && silence.hasExpired() && !deadline.hasExpired()) {
      show_silence_();
      piece = port_.Read(1ms * deadline.remainingTime());
    }
    if (piece.isEmpty()) break;
    received += piece;
  }
  if (transfer.IsAnswered() && !transfer.is_check) more_ = received.mid(kReplyFrameBytes + transfer.data_length);
  // The parser lets through what only the smart sensors may send.
  const bool is_exact =
      transfer.reply_function == static_cast<int>(transfer.function) && transfer.data_length == data_bytes;
  if (transfer.status == ModbusStatus::kGood && !is_exact) transfer.status = ModbusStatus::kNoReply;
}

bool RtuLine::HearsMore(Reader::Duration patience) {
  const QDeadlineTimer deadline(std::chrono::ceil<std::chrono::milliseconds>(patience));
  // What does not begin with the slave's address is noise, and so are fewer bytes, as when a driver lets go of the
  // line.
  const auto drop_noise = [this] {
    const qsizetype start = more_.indexOf(slave_);
    more_.remove(0, start < 0 ? more_.size() : start);
  };
  drop_noise();
  while (more_.size() < kReplyFrameBytes) {
    const auto rest = more_.isEmpty() ? 0ms : TimeOf(kReplyFrameBytes);
    const QByteArray piece = port_.Read(1ms * deadline.remainingTime() + rest);
    if (piece.isEmpty()) break;
    more_ += piece;
    drop_noise();
  }
  return std::exchange(more_, {}).size() >= kReplyFrameBytes;
}

std::chrono::milliseconds RtuLine::TimeOf(int bytes) const {
  return 1ms * (bytes * kBitsOfAByte * 1000 / speed_);
}

}  // namespace qelora::opcgate
