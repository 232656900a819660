#include "measurements/vibgauge/dry_contact.h"

#include <algorithm>

#include "platform/text.h"
#include "qxadc/qxadc.h"
#include "server/shared/listed_module.h"
#include "server/shared/server_info.h"

namespace qelora::vibgauge {
namespace {

Module ReadModule(int type, int dsp) {
  char name[100] = {};
  int serial = 0;
  int external_clock = 0;
  const bool opened = qxadc::QxOpen(type, dsp) == 0;
  qxadc::QxGetNameDevice(type, dsp, name, std::size(name));
  qxadc::QxGetSerialNumberDSP(type, dsp, &serial);
  qxadc::QxGetEnableExtFreqADC(type, dsp, &external_clock);
  if (opened) qxadc::QxClose(type, dsp);
  return {platform::ReadField(name) + " №" + QString::number(serial), type, dsp, serial, external_clock != 0};
}

/// Leaves the other lines as they are. Returns 0 or a negative code.
int DriveLine(dataport::CDataportCtrl& port, int module, int bit, bool high) {
  // The level first, so that a line that becomes an output never shows an old one.
  if (const int code = high ? port.SetBitDigOutput(module, bit) : port.ClrBitDigOutput(module, bit); code < 0) {
    return code;
  }
  const int outputs = port.GetDigOutEnable(module);
  return outputs < 0 ? outputs : port.SetDigOutEnable(module, outputs | 1 << bit);
}

}  // namespace

DryContact::DryContact(dataport::CDataportCtrl& port, std::function<void(int)> report_failure)
    : port_(port), report_failure_(std::move(report_failure)) {
  hold_.setSingleShot(true);
  hold_.setTimerType(Qt::PreciseTimer);
  hold_.callOnTimeout([this] { Open(); });
  ReadModules();
}

void DryContact::ReadModules() {
  modules_.clear();
  for (int channel = 0; channel < port_.QuanChan(); ++channel) {
    if (port_.NumModule(channel) != std::ssize(modules_) || std::ssize(modules_) >= port_.QuanDSP()) continue;
    modules_.push_back(ReadModule(port_.TypeAdc(channel), port_.NumDSP(channel)));
  }
  Drive(closed_);
}

std::optional<int> DryContact::IndexOf(int module_serial) const {
  const auto module = std::ranges::find(modules_, module_serial, &Module::serial);
  if (module == modules_.end()) return std::nullopt;
  return static_cast<int>(module - modules_.begin());
}

bool DryContact::CanDrivePins() const {
  return std::ranges::none_of(modules_, &Module::has_external_clock);
}

void DryContact::Connect(const std::optional<Pin>& pin) {
  if (pin == pin_) return;
  if (closed_) Drive(false);
  pin_ = pin;
  Drive(closed_);
}

void DryContact::Close(std::chrono::seconds hold) {
  closed_ = true;
  Drive(true);
  hold_.start(hold);
}

void DryContact::Open() {
  hold_.stop();
  if (closed_.exchange(false)) Drive(false);
}

void DryContact::Drive(bool high) {
  if (!pin_ || !CanDrivePins()) return;
  const std::optional<int> module = IndexOf(pin_->module_serial);
  if (!module && !high) return;
  const int code = module ? DriveLine(port_, *module, pin_->bit, high) : int{dataport::Code::kIndexTooLarge};
  if (code >= 0) return;
  // The line would stay as it is, so it is cleared past a server that cannot do it any more.
  if (!high) {
    const auto& [name, type, dsp, serial, has_external_clock] = modules_[*module];
    if (server::CallModule({type, dsp, serial}, qxadc::QxClrBitDigOutput, pin_->bit) == qxadc::kOk) return;
  }
  report_failure_(code);
}

}  // namespace qelora::vibgauge
