#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <thread>

#include "drivers/common/block_fields.h"
#include "drivers/usb/command_channel.h"
#include "drivers/usb/stream.h"

namespace qelora::drivers::usb {

/// The driver of a USB module. A family is a `Profile` and the hooks below; make its driver with `MakeDriver`.
///
/// An operation takes its arguments from the caller's block, leaves its results there and returns its status word. One
/// that the family lacks gives `status::kNoSuchOperation`.
class Driver : public drivers::Driver {
 public:
  using Info = qxadc::DeviceInfoBlock;

  // --- The module's life

  /// Asks the module what it is, and stops it. Call it once, before any operation.
  StatusWord StartUp();
  /// Stops the streams and keeps the settings. Until `Wake` gives those back, the block stands still and what would
  /// change it is refused.
  void Sleep();
  void Wake();
  /// The module is gone, or no longer wanted: whatever waits for it fails now, and so does all that comes later.
  void Release();

  // --- The block

  Traits GetTraits() const override;
  Info GetData() const override;
  qxadc::LinkState Link() const override;
  void GiveUpAnswer() override { channel_.GiveUpAnswer(); }
  void SetExclusive(bool on) override;
  /// Forgets the device text, the start time and that the streams run. Nothing is sent.
  virtual StatusWord Clear();
  /// The caller's block becomes the driver's, but for the module's constants and what its streams keep up to date.
  StatusWord PutData(Info& caller);
  StatusWord GetInfo(Info& caller) override;
  StatusWord PutInfo(Info& caller, Put put = Put::kAsChange) override;
  /// The module's two status words.
  StatusWord GetFlags(std::uint64_t& flags);

  // --- Streams

  const qxadc::SharedMemory& Buffer(qxadc::Side side) const override;
  std::uint64_t LostBlocks() const override { return adc_.LostBlocks(); }
  std::chrono::steady_clock::time_point AdcToldAt() const override { return channel_.AdcToldAt(); }
  /// Uses only so many words of a ring, from its start.
  StatusWord BufferSize(qxadc::Side side, std::int32_t words);
  StatusWord Start(qxadc::Side side) override;
  StatusWord Stop(qxadc::Side side) override;

  // --- Commands

  StatusWord GetDigInput(std::uint32_t& word) override;
  StatusWord SetDigOutput(std::uint32_t word) override;
  StatusWord SetDigOutEnable(std::uint32_t word) override;

  /// Into the driver's block; from the module into both blocks; from the driver's block into the module.
  virtual StatusWord SetCalibration(Info& caller);
  virtual StatusWord ReadCalibration(Info& caller);
  virtual StatusWord WriteCalibration();

  /// The record is the caller's first sync word and the first 24 bytes of its version text.
  StatusWord ReadRecord(Info& caller);
  StatusWord WriteRecord(const Info& caller);

  /// The caller's first sync word selects what is done, and the others are the arguments.
  StatusWord Control(const Info& caller);
  StatusWord Setup(const Info& caller) override;
  /// Times an exchange in the caller's counters. The module's answer takes the place of the first gain codes.
  StatusWord Ping(Info& caller);
  StatusWord ReadBytes(std::span<std::uint8_t>& bytes) override;
  /// `taken` is the module's count.
  StatusWord WriteBytes(std::span<const std::uint8_t> bytes, std::uint32_t& taken);

  StatusWord SendCommand(const qxadc::CardCommand& command) override;
  StatusWord ReceiveCommand(qxadc::CardCommand& reply, std::chrono::milliseconds patience = {}) override;
  std::chrono::milliseconds ReplyTime() const override { return channel_.ReplyTime(); }
  StatusWord RawWrite(const qxadc::CardCommand& command);
  StatusWord RawRead(qxadc::CardCommand& reply);
  StatusWord RawExchange(qxadc::CardCommand& command);

 protected:
  /// The profile must outlive the driver.
  Driver(const Profile& profile, std::shared_ptr<Device> device, const platform::Clock& clock);

  // --- Hooks that are called with the block locked

  /// The start-up values that no profile holds. The block has the first reply's settings and the channel counts.
  virtual void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) = 0;
  virtual void TakeReply(const ParameterBlock& reply, Info& block);
  /// After `PutInfo` has taken the settings that all families have.
  virtual void AdjustSettings(const Info& /*before*/, Info& /*caller*/, Info& /*block*/) {}
  /// Before `PutData` takes the caller's block.
  virtual void AdjustData(const Info& /*block*/, Info& /*caller*/) {}
  virtual std::int32_t LeastRingWords(qxadc::Side side, const Info& block) const;

  // --- Hooks that may use the device

  /// The last step of a start-up.
  virtual void LoadCalibration() {}
  /// The command of `PutInfo`.
  virtual StatusWord SendNewSettings() { return SendSettings(Action::kNone, Action::kNone); }
  virtual void BeforeStart() {}
  virtual void BeforeStop(qxadc::Side /*side*/) {}
  /// Tells the module, once the ADC's transfers are in flight.
  virtual StatusWord SendAdcStart();
  virtual StatusWord StartDac();
  /// These return how the command went that stops the converters.
  virtual StatusWord StopAdc();
  virtual StatusWord StopDac();
  virtual void AfterRawCommand(const qxadc::CardCommand& /*frame*/) {}
  virtual std::uint32_t RecordCount() const;
  /// The last two bytes of a record that was read.
  virtual void AdjustRecord(std::span<std::uint16_t, 2> /*words*/) const {}

  // --- What the families build on

  /// Does `work` when no other operation that changes the driver's state is under way.
  template <typename Work>
  StatusWord InTurn(Work work) {
    const std::scoped_lock lock(turn_);
    return asleep_ ? status::kAsleep : work();
  }

  /// These two leave the reply in `command_buffer_`.
  StatusWord QueryDeviceState();
  StatusWord SendSettings(Action adc, Action dac);
  /// Starts the DAC's transfers, and gives the status word of a start.
  StatusWord StartDacStream();
  /// The last step of a stop, which one that failed leaves to its repetition: others wait for a silent module.
  StatusWord WithdrawStop(StatusWord stopped);
  /// The status word of a start whose command ended with `code`. A failure stops the stream.
  static StatusWord ConfirmStart(Stream& stream, StatusWord code);
  void CountChange();

  /// Sends a command with up to 504 bytes, which it counts in units of `unit_bytes`. `count` is the reply's.
  StatusWord WritePayload(Command code, std::span<const std::uint8_t> bytes, std::size_t unit_bytes,
                          std::uint32_t& count);
  /// Asks for up to 504 bytes, and cuts `bytes` to those that came.
  StatusWord ReadPayload(Command code, std::span<std::uint8_t>& bytes);

  /// All codes become 0, and the factors of the family's channels 1.
  void ResetChannels(Info& block) const;
  /// The reply's resolutions, or else these, and those of each channel.
  void TakeResolutions(const ParameterBlock& reply, double adc_v, double dac_v, Info& block) const;

  const Profile& profile_;
  const std::shared_ptr<Device> device_;
  const platform::Clock& clock_;
  LiveBlock live_;
  CommandChannel channel_;
  AdcStream adc_;
  DacStream dac_;
  /// A state query sends it again, with only its code changed.
  ParameterBlock command_buffer_{};

 private:
  bool Has(Operations group) const { return (profile_.operations & group) != 0; }
  bool HasDac() const { return profile_.dac.ring_words > 0; }

  StatusWord InitDevice();
  void SetSizes(Info& block) const;
  void TakeIdentity(const ParameterBlock& reply, Info& block) const;
  void HoldSizes(Info& caller) const;
  void TakeSettings(Info& caller, Info& block) const;
  StatusWord ExchangeCommandBuffer(bool takes_reply);
  void StopAll();
  StatusWord SetDigitalWord(Command code, std::uint32_t word);
  /// The module's users could not start it, and may do so now.
  void TellOfSpeakingAgain();
  void KeepAlive(const std::stop_token& stop);

  std::mutex turn_;
  bool asleep_ = false;
  bool restores_settings_ = false;
  bool is_exclusive_ = false;
  std::atomic<bool> released_ = false;
  /// Guarded by the block's lock.
  Traits traits_;
  std::optional<Info> saved_;
  std::jthread keep_alive_;
};

/// A driver is released before its family's part of it ends, since its threads call the hooks.
template <typename Family>
std::shared_ptr<Family> MakeDriver(std::shared_ptr<Device> device, const platform::Clock& clock) {
  return {new Family(std::move(device), clock), [](Family* driver) {
            driver->Release();
            delete driver;
          }};
}

}  // namespace qelora::drivers::usb
