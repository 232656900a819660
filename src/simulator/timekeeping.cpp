#include "simulator/timekeeping.h"

namespace qelora::simulator {

Timekeeping::Timekeeping(const Surroundings& surroundings) : gps_(surroundings.gps), ptp_(surroundings.ptp) {}

void Timekeeping::Advance(std::chrono::nanoseconds computer_time) {
  computer_time_ = computer_time;
  if (gps_) gps_->Advance(computer_time);
}

void Timekeeping::Change(const Surroundings& surroundings) {
  if (gps_ && surroundings.gps) gps_->Change(*surroundings.gps);
  if (ptp_ && surroundings.ptp) ptp_->Change(*surroundings.ptp);
}

std::chrono::nanoseconds Timekeeping::ModuleTime() const {
  return ptp_ ? ptp_->Time(computer_time_) : gps_ ? gps_->Time() : computer_time_;
}

void Timekeeping::Describe(qxadc::DeviceInfoBlock& block) const {
  if (gps_) {
    block.device_code |= qxadc::kHasGps;
    gps_->Describe(block);
  }
  // Last, since with both parts it is this one that says whether the clock is synchronised.
  if (ptp_) {
    block.device_code |= qxadc::kHasPtp;
    ptp_->Describe(computer_time_, block);
  }
}

std::optional<qxadc::CardCommand> Timekeeping::Answer(const qxadc::CardCommand& command) {
  return ptp_ ? ptp_->Answer(command, computer_time_) : std::nullopt;
}

qxadc::Status Timekeeping::ConfigureUart(const qxadc::UartConfig& config) {
  if (!gps_) return qxadc::kNotSupported;
  gps_->ConfigureUart(config);
  return qxadc::kOk;
}

qxadc::Status Timekeeping::BufferUart(bool on) {
  if (!gps_) return qxadc::kNotSupported;
  on ? gps_->StartBuffering() : gps_->StopBuffering();
  return qxadc::kOk;
}

qxadc::Status Timekeeping::ReadUart(std::span<std::uint8_t> bytes, int& count) {
  if (!gps_) return qxadc::kNotSupported;
  const std::optional<int> taken = gps_->Read(bytes);
  count = taken.value_or(0);
  return taken ? qxadc::kOk : qxadc::kNotReady;
}

}  // namespace qelora::simulator
