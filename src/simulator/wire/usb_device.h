#pragma once

#include <array>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>

#include "drivers/usb/blocks.h"
#include "drivers/usb/device.h"
#include "simulator/wire/wire_firmware.h"

namespace qelora::simulator {

/// Emulated firmware behind the four pipes of a USB module, with a thread that runs it in real time. Of its replies one
/// is always ready to be fetched, and stays so whatever commands follow.
class UsbDevice : public drivers::usb::Device {
 public:
  using Pipe = drivers::usb::Pipe;

  explicit UsbDevice(const ModuleSpec& spec);

  /// Takes effect with the next sample. There must be as many inputs as before.
  void SetSurroundings(const Surroundings& surroundings);

  bool Submit(Pipe pipe, drivers::usb::Transfer& transfer) override;
  void Cancel(Pipe pipe) override;
  void Reset(Pipe) override {}
  void CyclePort() override {}
  bool IsHighSpeed() const override { return is_high_speed_; }

 private:
  struct Endpoint {
    std::deque<drivers::usb::Transfer*> waiting;  ///< Guarded by `queue_mutex_`.
    std::size_t moved = 0;                        ///< Of the first that waits.
    drivers::usb::Framing framing{false};
    std::array<std::uint8_t, drivers::usb::kFramedBytes> block_bytes{};
    std::span<const std::uint8_t> unread;  ///< Of an IN pipe: what is left of those.
  };

  /// On its way to the computer.
  struct Reply {
    drivers::usb::Block block;
    bool is_whole = true;
    std::chrono::nanoseconds due{};  ///< Of the monotonic clock.
  };

  Endpoint& EndpointOf(Pipe pipe) { return endpoints_[static_cast<int>(pipe)]; }
  void Run(const std::stop_token& stop);
  /// Runs the firmware up to now, or to the next command: it obeys at once, however late this device's thread is.
  void Advance();
  void Serve(Pipe pipe);
  /// Returns whether the first transfer that waits is done.
  bool ServeFirst(Pipe pipe);
  /// Each goes on with the first transfer as far as it can, and returns whether that is done.
  bool Fill(Pipe pipe, std::span<std::uint8_t> bytes);
  bool Empty(Pipe pipe, std::span<const std::uint8_t> bytes);
  /// Makes the endpoint's next block ready. False when there is none.
  bool Load(Pipe pipe);
  std::optional<Reply> NextReply();
  void QueueReply(const drivers::usb::Block& reply);
  drivers::usb::Transfer* First(Pipe pipe);
  void EndFirst(Pipe pipe, drivers::usb::Outcome outcome);

  const bool is_high_speed_;
  /// Held while the firmware runs and while a transfer ends. `Submit` does not need it.
  std::mutex work_mutex_;
  WireFirmware firmware_;
  std::deque<Reply> replies_;
  std::array<Endpoint, std::size(drivers::usb::kPipes)> endpoints_;

  std::mutex queue_mutex_;
  std::condition_variable_any submitted_;
  std::optional<Instant> commanded_at_;  ///< When the next command has come.
  bool has_news_ = false;
  std::jthread thread_;
};

}  // namespace qelora::simulator
