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

/// Leaves the other lines as they are. Returns a `qxadc::Status`.
int DriveLine(const server::ListedModule& module, int line, bool high) {
  // The level first, so that a line that becomes an output never shows an old one.
  int status = server::CallModule(module, high ? qxadc::QxSetBitDigOutput : qxadc::QxClrBitDigOutput, line);
  int outputs = 0;
  if (status == qxadc::kOk) status = server::CallModule(module, qxadc::QxGetDigOutEnable, &outputs);
  const bool is_output = outputs >> line & 1;
  if (status != qxadc::kOk || is_output) return status;
  return server::CallModule(module, server::MakeLineOutput, line);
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
  if (!pin_ || (high && !CanDrivePins())) return;
  const std::optional<int> index = IndexOf(pin_->module_serial);
  if (!index) {
    if (high) report_failure_(dataport::Code::kIndexTooLarge);
    return;
  }
  const Module& module = modules_[*index];
  calls_.Add([=, this, listed = server::ListedModule{module.type, module.dsp, module.serial}, line = pin_->bit,
              order = ++last_order_] {
    const int status = calls_.Repeat([&] {
      const bool is_outdated = high && order != last_order_;
      return is_outdated ? int{qxadc::kOk} : DriveLine(listed, line, high);
    });
    if (status != qxadc::kOk) QMetaObject::invokeMethod(&hold_, [this, status] { report_failure_(status); });
  });
}

}  // namespace qelora::vibgauge
