#pragma once

#include <chrono>
#include <functional>
#include <mutex>
#include <optional>

#include "qxadc/module.h"
#include "simulator/firmware.h"
#include "simulator/front_end.h"
#include "simulator/network_memory.h"
#include "simulator/pacing.h"
#include "simulator/rig.h"
#include "simulator/stream.h"
#include "simulator/timekeeping.h"

namespace qelora::simulator {

/// A module without hardware. It has no thread: every operation first brings the streams up to the present.
class SimulatedModule : public qxadc::Module {
 public:
  explicit SimulatedModule(const ModuleSpec& spec, std::function<Instant()> clock = Instant::Now);

  const Hardware& Description() const { return hardware_; }
  /// Takes effect with the next sample. There must be as many inputs as before.
  void SetSurroundings(const Surroundings& surroundings);

  qxadc::DeviceInfoBlock GetData() override;
  qxadc::Status PutData(const qxadc::DeviceInfoBlock& block) override;
  qxadc::Status GetInfo() override { return qxadc::kOk; }
  qxadc::Status PutInfo(const qxadc::DeviceInfoBlock& block) override;
  const qxadc::SharedMemory& Buffer(qxadc::Side side) override;
  qxadc::Status Start(qxadc::Side side) override;
  qxadc::Status Stop(qxadc::Side side) override;
  qxadc::Status Send(const qxadc::CardCommand& command) override;
  qxadc::Status Receive(qxadc::CardCommand& reply) override;
  qxadc::Status ReadDigitalPort() override { return qxadc::kOk; }
  qxadc::Status WriteDigitalPort(std::uint32_t output, std::uint32_t output_enable) override;
  std::optional<qxadc::SensorChannel> DescribeSensor(int input) override;
  qxadc::Status ConfigureUart(const qxadc::UartConfig& config) override;
  qxadc::Status BufferUart(bool on) override;
  qxadc::Status ReadUart(std::span<std::uint8_t> bytes, int& count) override;
  qxadc::Status ReadEthernet(qxadc::EthernetSettings& settings) override { return network_.ethernet.Read(settings); }
  qxadc::Status SaveEthernet(const qxadc::EthernetSettings& settings) override {
    return network_.ethernet.Save(settings);
  }
  qxadc::Status ReadPtp(qxadc::PtpSettings& settings) override { return network_.ptp.Read(settings); }
  qxadc::Status SavePtp(const qxadc::PtpSettings& settings) override { return network_.ptp.Save(settings); }
  qxadc::LinkState Link() override;

 private:
  std::unique_lock<std::mutex> LockAndAdvance();
  void RestartStream();
  bool IsRunning(qxadc::Side side) const;
  void SetRunning(qxadc::Side side, bool running);

  const Hardware hardware_;
  const std::function<Instant()> clock_;
  const qxadc::SharedMemory adc_ring_;
  const qxadc::SharedMemory dac_ring_;
  NetworkMemory network_;  ///< Needs no lock: its operations come one at a time.

  std::mutex mutex_;
  Instant now_{};
  qxadc::DeviceInfoBlock block_;
  FrontEnd front_end_;
  Firmware firmware_;
  Timekeeping timekeeping_;
  std::uint32_t digital_input_;
  bool link_lost_;
  std::optional<Stream> stream_;
  std::chrono::nanoseconds stream_start_{};
  std::optional<qxadc::CardCommand> reply_;
};

}  // namespace qelora::simulator
