#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>

#include "drivers/common/driver.h"
#include "drivers/common/raw_replies.h"
#include "drivers/common/serial_poller.h"

namespace qelora::drivers {

/// Keeps the promises of QxADC with any driver: rates and gains that follow their codes, rings that start on one tick,
/// short transfers and an attenuator that restarts nothing.
class DriverModule : public qxadc::Module {
 public:
  /// Takes a driver that has started up, and sends it the settings that QxADC starts with if it has others.
  explicit DriverModule(std::shared_ptr<Driver> driver);

  qxadc::DeviceInfoBlock GetData() override;
  qxadc::Status PutData(const qxadc::DeviceInfoBlock& block) override;
  qxadc::Status GetInfo() override;
  qxadc::Status PutInfo(const qxadc::DeviceInfoBlock& block) override;
  const qxadc::SharedMemory& Buffer(qxadc::Side side) override { return driver_->Buffer(side); }
  qxadc::Status Start(qxadc::Side side) override;
  qxadc::Status Stop(qxadc::Side side) override;
  qxadc::Status Send(const qxadc::CardCommand& command) override;
  qxadc::Status Receive(qxadc::CardCommand& reply) override;
  qxadc::Status ReadDigitalPort() override;
  qxadc::Status WriteDigitalPort(std::uint32_t output, std::uint32_t output_enable) override;
  void ClearLinesWithNextCommand(std::uint32_t lines) override;
  bool IsInDoubt() override { return lines_are_due_ || settings_are_due_; }
  qxadc::Status EndDoubt() override;
  /// Parity has no place on the wire: any but none is refused.
  qxadc::Status ConfigureUart(const qxadc::UartConfig& config) override;
  qxadc::Status BufferUart(bool on) override;
  qxadc::Status ReadUart(std::span<std::uint8_t> bytes, int& count) override;
  void GiveUpAnswer() override { driver_->GiveUpAnswer(); }
  void SetExclusive(bool on) override;
  qxadc::LinkState Link() override { return driver_->Link(); }
  std::uint64_t LostBlocks() override { return driver_->LostBlocks(); }
  std::chrono::steady_clock::time_point AdcToldAt() override { return driver_->AdcToldAt(); }

 private:
  /// What the module was last told. Its streams may have ended by themselves since.
  enum class Phase { kIdle, kDacWaits, kTicking };
  /// The streams that are being started anew.
  struct Restarts {
    bool adc = false;
    bool dac = false;
  };

  /// The driver, to give it a command of ours. That would end a card's directory or file, so what is left of those is
  /// fetched first. A single reply the driver keeps apart by itself.
  Driver& ForCommand();

  /// The driver's block with the settings of `wanted`, as far as the module can take them.
  qxadc::DeviceInfoBlock Prepare(const qxadc::DeviceInfoBlock& wanted);
  /// When it fails, the driver keeps the settings that it had, but no output becomes louder and no digital line goes on
  /// by that: the device may have heard.
  qxadc::Status PutSettings(qxadc::DeviceInfoBlock settings, Put put);
  qxadc::Status SendDigitalPort(std::uint32_t output, std::uint32_t output_enable);
  /// Corrects what a start-up has left in the driver's block.
  qxadc::Status Tune();

  /// Stops what runs, puts the settings if there are any, and starts these sides on one tick.
  qxadc::Status StartAnew(bool adc, bool dac, const qxadc::DeviceInfoBlock* settings = nullptr);
  /// A user that saw such a stream stand would leave out its own stop.
  void ShowAsRunning(Restarts restarts);
  qxadc::Status StartSide(qxadc::Side side);
  qxadc::Status StopBoth();
  qxadc::Status StatusOf(StatusWord word) const;

  const std::shared_ptr<Driver> driver_;
  /// No transfer becomes longer than at start-up.
  const qxadc::DeviceInfoBlock start_up_;
  SerialPoller serial_poller_{*driver_};
  RawReplies raw_replies_;
  std::deque<qxadc::CardCommand> kept_replies_;
  bool raw_replies_were_cut_ = false;
  std::atomic<bool> lines_are_due_ = false;  ///< The device may not have heard yet which are on.
  std::atomic<bool> settings_are_due_ = false;
  std::optional<std::chrono::steady_clock::time_point> reply_deadline_;  ///< While a caller asks for a reply.
  Phase phase_ = Phase::kIdle;
  bool dac_was_started_ = false;
  /// Held while the driver's block is read, so that no restart begins or ends meanwhile.
  std::mutex restarts_mutex_;
  Restarts restarts_;
};

}  // namespace qelora::drivers
