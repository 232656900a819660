#include "devices/btsetup/radio.h"

#include "devices/common/module_access.h"
#include "qxadc/qxadc.h"

namespace qelora::btsetup {
namespace {

int SetMode(int type, int slot, const devices::SlotTimeouts& timeouts, int mode) {
  return qxadc::QxbthOpen(type, slot, timeouts.open_ms, timeouts.command_ms, mode);
}

/// Not above 0 when the slot has no module that answers.
int NumberInSlot(int type, int slot, const devices::SlotTimeouts& timeouts) {
  constexpr int kSerialWord = 3;
  qxadc::DeviceInfoBlock block{};
  const bool has_answered = SetMode(type, slot, timeouts, qxadc::kBthOpen) == qxadc::kOk &&
                            qxadc::QxbthGetInfo(type, slot, timeouts.command_ms, &block) == qxadc::kOk;
  qxadc::QxbthClose(type, slot, timeouts.command_ms);
  return has_answered ? static_cast<std::int16_t>(block.sync_words[kSerialWord]) : 0;
}

}  // namespace

void Inquire(int type) {
  // The module that is connected later gets this number, beside those of its type on USB.
  SetMode(type, devices::FirstFreeNumber(type, 0, devices::kBtSlots - 1), {}, qxadc::kBthSearch);
}

std::vector<FoundModule> ListModules(int type, const devices::BtSettings& timeouts, const std::stop_token& stop) {
  std::vector<FoundModule> found;
  SetMode(type, 0, {}, qxadc::kBthEnable);
  for (int slot = 0; slot < devices::kBtSlots && !stop.stop_requested(); ++slot) {
    if (const int number = NumberInSlot(type, slot, timeouts[slot]); number > 0) found.push_back({slot, number});
  }
  SetMode(type, 0, {}, qxadc::kBthDisable);
  return found;
}

bool ConnectModule(int type, int slot, const devices::SlotTimeouts& timeouts) {
  SetMode(type, 0, timeouts, qxadc::kBthEnable);
  SetMode(type, 0, timeouts, qxadc::kBthSelect + slot);
  return SetMode(type, 0, timeouts, qxadc::kBthOpen) == qxadc::kOk;
}

void DisconnectModule(int type, const devices::SlotTimeouts& timeouts) {
  constexpr int kStopTimeoutMs = 500;
  const qxadc::DeviceInfoBlock both_streams{};
  qxadc::QxbthStop(type, 0, kStopTimeoutMs, &both_streams);
  SetMode(type, 0, {}, qxadc::kBthDisable);
  qxadc::QxbthClose(type, 0, timeouts.open_ms);
}

}  // namespace qelora::btsetup
