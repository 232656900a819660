#include "sync/Synchronization/module_link.h"

#include <array>
#include <utility>

#include "qxadc/qxadc.h"
#include "sync/Synchronization/settings.h"

namespace qelora::synchronization {

ModuleLink::ModuleLink(const SyncSourceRow& row, const platform::Clock& clock)
    : row_(row), clock_(clock), baud_(kUsualBaud) {
  qxadc::QxOpen(row_.type, row_.number);
  if (!row_.has_gps) return;
  Configure();
  Schedule(Step::kStart);
}

ModuleLink::~ModuleLink() {
  if (row_.has_gps) qxadc::QxStopBufReadingUART(row_.type, row_.number);
  qxadc::QxClose(row_.type, row_.number);
}

void ModuleLink::SetBaud(int baud) {
  if (std::exchange(baud_, baud) != baud) Configure();
}

ModuleLink::Reading ModuleLink::ReadReceiver() {
  if (clock_.Now() < step_time_) return {Reading::kSettling};
  if (step_ == Step::kConfigure) {
    Configure();
    Schedule(Step::kStart);
    return {Reading::kSettling};
  }
  if (step_ == Step::kStart) {
    qxadc::QxStartBufReadingUART(row_.type, row_.number);
    Schedule(Step::kRead);
    return {Reading::kSettling};
  }
  std::array<std::uint8_t, 4096> bytes;
  int count = bytes.size();
  if (qxadc::QxReadBufUART(row_.type, row_.number, bytes.data(), &count) != qxadc::kOk) return Recover();
  return {Reading::kDone, QByteArray(reinterpret_cast<const char*>(bytes.data()), count)};
}

std::optional<qxadc::DeviceInfoBlock> ModuleLink::ReadStatus() const {
  qxadc::DeviceInfoBlock block;
  if (qxadc::QxGetInfo(row_.type, row_.number, &block) != qxadc::kOk) return std::nullopt;
  return block;
}

std::optional<qxadc::DeviceInfoBlock> ModuleLink::ReadClock() const {
  std::optional<qxadc::DeviceInfoBlock> block = ReadStatus();
  if (block && qxadc::QxGetDataExt(row_.type, row_.number, &*block) == qxadc::kOk) return block;
  // An open from before the module was unplugged never gives data again.
  Reopen();
  return std::nullopt;
}

void ModuleLink::SetDeviceTime(std::int64_t time_s) const {
  qxadc::CardCommand command = qxadc::MakeSetDeviceTimeCommand(time_s);
  int size = sizeof command;
  if (qxadc::QxSendCommand(row_.type, row_.number, &command, &size) != qxadc::kOk) return;
  qxadc::QxReceiveCommand(row_.type, row_.number, &command, &size);
}

void ModuleLink::Configure() const {
  qxadc::QxSetConfigUART(row_.type, row_.number, baud_, /*stop_bits=*/1, /*parity=*/0);
}

void ModuleLink::Schedule(Step step) {
  constexpr std::chrono::milliseconds kPause{100};
  step_ = step;
  step_time_ = clock_.Now() + kPause;
}

ModuleLink::Reading ModuleLink::Recover() {
  const bool is_lost = IsLost();
  if (is_lost && !Reopen()) return {Reading::kGone};
  qxadc::QxStopBufReadingUART(row_.type, row_.number);
  Schedule(Step::kConfigure);
  return {is_lost ? Reading::kReopened : Reading::kFailed};
}

bool ModuleLink::IsLost() const {
  if (row_.on_network) return qxadc::QxnetGetReady(row_.type, row_.number) == qxadc::kLinkNotOpen;
  int serial = 0;
  return qxadc::QxGetSerialNumberDSP(row_.type, row_.number, &serial) != qxadc::kOk;
}

bool ModuleLink::Reopen() const {
  qxadc::QxClose(row_.type, row_.number);
  return qxadc::QxOpen(row_.type, row_.number) == qxadc::kOk;
}

}  // namespace qelora::synchronization
