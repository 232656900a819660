#pragma once

#include <deque>
#include <optional>
#include <vector>

#include "drivers/usb/blocks.h"
#include "drivers/usb/device.h"
#include "drivers/usb/live_block.h"
#include "drivers/usb/profile.h"
#include "drivers/usb/status_words.h"
#include "platform/clock.h"

namespace qelora::drivers::usb {

/// The transfers that circulate between one pipe and its ring, from a start until a stop or a fault ends them. One
/// thread at a time may call, and must stop the stream before destroying it.
class Stream {
 public:
  virtual ~Stream() = default;

  const qxadc::SharedMemory& Memory() const { return memory_; }

  /// From position 0 of the ring.
  StatusWord Start();
  void Stop();

  bool IsRunning() const;
  /// Clears the running flag: no more is moved, and the next transfer to end finishes the stream.
  void Halt();
  /// Makes the transfer that was not due. The block is locked.
  void Continue(qxadc::DeviceInfoBlock& block);

 protected:
  Stream(qxadc::Side side, const Profile& profile, Device& device, const LiveBlock& live);

  /// Gets ready for the first transfer, and says how many to keep in flight.
  virtual int Begin() = 0;
  /// These two are called with the block locked. The first gives `bytes` the length of the next transfer and, if it is
  /// a write, its contents; the second takes one that is done.
  virtual void Load(qxadc::DeviceInfoBlock& block, std::vector<std::uint8_t>& bytes) = 0;
  virtual std::optional<Finish> Unload(qxadc::DeviceInfoBlock&, std::span<const std::uint8_t>) { return {}; }
  /// Whether the next transfer may be made yet.
  virtual bool IsDue(const qxadc::DeviceInfoBlock& /*block*/) const { return true; }

  /// The part of the memory that the block says is in use.
  std::span<std::int16_t> Ring(const qxadc::DeviceInfoBlock& block) const;
  Framing NewFraming() const { return Framing(profile_.frames_streams && !device_.IsHighSpeed()); }

  const Profile& profile_;
  Device& device_;
  const LiveBlock& live_;

 private:
  struct Slot {
    std::vector<std::uint8_t> bytes;
    Transfer transfer;
  };

  bool IsAdc() const { return pipe_ == Pipe::kAdc; }
  bool Runs(const qxadc::DeviceInfoBlock& block) const { return IsAdc() ? block.adc_running : block.dac_running; }
  void SetRunning(qxadc::DeviceInfoBlock& block, bool running) const;
  bool Fits(const qxadc::DeviceInfoBlock& block) const;
  void Arm(Slot& slot, qxadc::DeviceInfoBlock& block);
  std::optional<Finish> Complete(Slot& slot, Outcome outcome, std::size_t moved, qxadc::DeviceInfoBlock& block);
  void FinishWith(Finish reason, qxadc::DeviceInfoBlock& block);

  const Pipe pipe_;
  const std::int32_t capacity_words_;
  const qxadc::SharedMemory memory_;
  std::deque<Slot> slots_;
  /// Guarded by the block's lock.
  Slot* held_back_ = nullptr;
  bool is_active_ = false;
  bool needs_reset_ = false;
};

class AdcStream : public Stream {
 public:
  /// Its progress lets the DAC continue.
  AdcStream(const Profile& profile, Device& device, const LiveBlock& live, const platform::Clock& clock, Stream& dac)
      : Stream(qxadc::Side::kAdc, profile, device, live), clock_(clock), dac_(dac) {}

  std::uint64_t LostBlocks() const {
    return live_.With([this](const qxadc::DeviceInfoBlock&) { return writer_.Lost(); });
  }

 private:
  int Begin() override;
  void Load(qxadc::DeviceInfoBlock& block, std::vector<std::uint8_t>& bytes) override;
  std::optional<Finish> Unload(qxadc::DeviceInfoBlock& block, std::span<const std::uint8_t> bytes) override;

  const platform::Clock& clock_;
  Stream& dac_;
  Framing framing_{false};
  RingWriter writer_;
};

class DacStream : public Stream {
 public:
  DacStream(const Profile& profile, Device& device, const LiveBlock& live)
      : Stream(qxadc::Side::kDac, profile, device, live) {}

 private:
  int Begin() override;
  void Load(qxadc::DeviceInfoBlock& block, std::vector<std::uint8_t>& bytes) override;
  bool IsDue(const qxadc::DeviceInfoBlock& block) const override;

  Framing framing_ = NewFraming();
  bool sends_silence_ = false;
};

}  // namespace qelora::drivers::usb
