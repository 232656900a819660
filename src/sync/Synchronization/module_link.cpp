#include "sync/Synchronization/module_link.h"

#include <algorithm>
#include <array>
#include <ranges>
#include <utility>

#include "qxadc/qxadc.h"
#include "sync/Synchronization/settings.h"

namespace qelora::synchronization {

ModuleLink::ModuleLink(const SyncSourceRow& row, const platform::Clock& clock)
    : row_(row), number_(row.number), clock_(clock), baud_(kUsualBaud) {
  qxadc::QxOpen(row_.type, number_);
  if (!row_.has_gps) return;
  Configure();
  Schedule(Step::kStart);
}

ModuleLink::~ModuleLink() {
  if (row_.has_gps) Call(qxadc::QxStopBufReadingUART);
  qxadc::QxClose(row_.type, number_);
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
    Call(qxadc::QxStartBufReadingUART);
    Schedule(Step::kRead);
    return {Reading::kSettling};
  }
  std::array<std::uint8_t, 4096> bytes;
  int count = bytes.size();
  if (Call(qxadc::QxReadBufUART, bytes.data(), &count) != qxadc::kOk) return Recover();
  return {Reading::kDone, QByteArray(reinterpret_cast<const char*>(bytes.data()), count)};
}

std::optional<qxadc::DeviceInfoBlock> ModuleLink::ReadStatus() const {
  qxadc::DeviceInfoBlock block;
  if (Call(qxadc::QxGetInfo, &block) != qxadc::kOk) return std::nullopt;
  return block;
}

std::optional<qxadc::DeviceInfoBlock> ModuleLink::ReadClock() {
  std::optional<qxadc::DeviceInfoBlock> block = ReadStatus();
  if (block && Call(qxadc::QxGetDataExt, &*block) == qxadc::kOk) return block;
  // An open from before the module was unplugged never gives data again.
  Reopen();
  return std::nullopt;
}

void ModuleLink::SetDeviceTime(std::int64_t time_s) const {
  qxadc::CardCommand command = qxadc::MakeSetDeviceTimeCommand(time_s);
  int size = sizeof command;
  if (Call(qxadc::QxSendCommand, &command, &size) != qxadc::kOk) return;
  Call(qxadc::QxReceiveCommand, &command, &size);
}

void ModuleLink::Configure() const {
  Call(qxadc::QxSetConfigUART, baud_, /*stop_bits=*/1, /*parity=*/0);
}

void ModuleLink::Schedule(Step step) {
  constexpr std::chrono::milliseconds kPause{100};
  step_ = step;
  step_time_ = clock_.Now() + kPause;
}

ModuleLink::Reading ModuleLink::Recover() {
  const bool is_lost = IsLost();
  if (is_lost && !Reopen()) return {Reading::kGone};
  Call(qxadc::QxStopBufReadingUART);
  Schedule(Step::kConfigure);
  return {is_lost ? Reading::kReopened : Reading::kFailed};
}

bool ModuleLink::IsLost() const {
  if (IsAt(number_)) return false;
  // The link of a network module may be down for a while.
  const int link = qxadc::QxnetGetReady(row_.type, number_);
  return !row_.on_network || link == qxadc::kLinkNotOpen || link == qxadc::kLinkReady;
}

bool ModuleLink::IsAt(int number) const {
  int serial = 0;
  return qxadc::QxGetSerialNumberDSP(row_.type, number, &serial) == qxadc::kOk && serial == row_.serial;
}

bool ModuleLink::Reopen() {
  qxadc::QxClose(row_.type, number_);
  if (!IsAt(number_)) {
    const auto numbers = std::views::iota(0, qxadc::kDspCount);
    const auto found = std::ranges::find_if(numbers, [this](int number) { return IsAt(number); });
    if (found != numbers.end()) number_ = *found;
  }
  return qxadc::QxOpen(row_.type, number_) == qxadc::kOk && IsAt(number_);
}

}  // namespace qelora::synchronization
