#pragma once

#include <cstdint>
#include <functional>
#include <span>

namespace qelora::drivers::usb {

enum class Pipe { kCommandOut, kCommandIn, kAdc, kDac };
inline constexpr Pipe kPipes[] = {Pipe::kCommandOut, Pipe::kCommandIn, Pipe::kAdc, Pipe::kDac};

enum class Outcome { kDone, kCancelled, kFailed };

/// One read or write. It and its bytes belong to the device from `Submit` until `on_end` is called.
struct Transfer {
  std::span<std::uint8_t> bytes;
  /// Called once, with the number of bytes that were moved. It may submit, but not cancel or wait.
  std::function<void(Outcome, std::size_t)> on_end;
};

/// A module's bulk pipes, on the bus or emulated. The transfers of a pipe end in their order, one at a time. Any thread
/// may call.
class Device {
 public:
  virtual ~Device() = default;

  /// Does not wait, and does not call `on_end` itself. After false that is never called.
  virtual bool Submit(Pipe pipe, Transfer& transfer) = 0;
  /// Returns when every transfer of the pipe has ended and its `on_end` has returned.
  virtual void Cancel(Pipe pipe) = 0;
  /// Clears a halt.
  virtual void Reset(Pipe pipe) = 0;
  virtual void CyclePort() = 0;

  virtual bool IsHighSpeed() const = 0;
  /// False once a transfer has found it unplugged.
  virtual bool IsPresent() const { return true; }
};

}  // namespace qelora::drivers::usb
