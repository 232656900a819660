#include <array>

#include "qxadc/qxadc.h"
#include "server/dataport/parts.h"
#include "server/shared/listed_module.h"

// The digital port and the PWM modulator. A module is opened for them once and stays open.

namespace qelora::dataport {
namespace {

/// Code::kOk when `module` is an ADC module that this client has opened, or tried to open before.
int OpenOnce(const Connection& connection, int module) {
  server::ClientSlotS* slot = connection.Slot();
  if (!slot) return Code::kNotConnected;
  if (!connection.HasServer()) return Code::kNoServer;
  if (module < 0) return Code::kIndexNegative;
  if (module >= std::min(connection.info().adc_module_count.Load(), server::kMaxModules)) return Code::kIndexTooLarge;
  if (slot->module_opened[module].Exchange(1) != 0) return Code::kOk;
  const server::ModuleS& record = connection.info().Module[module];
  return qxadc::QxOpen(record.Type, record.Dsp) == qxadc::kOk ? int{Code::kOk} : DeviceCode::kOpenFailed;
}

/// Calls the library's `function` for the module.
template <typename Function, typename... Arguments>
int Call(const Connection& connection, int module, Function function, Arguments... arguments) {
  if (const int code = OpenOnce(connection, module); code != Code::kOk) return code;
  const server::ModuleS& record = connection.info().Module[module];
  const int status = server::CallModule({record.Type, record.Dsp, record.Serial}, function, arguments...);
  return status == qxadc::kOk ? int{Code::kOk} : DeviceCode::kCallFailed;
}

/// What the library's `getter` answers for the module, or a code.
int Ask(const Connection& connection, int module, int (*getter)(int, int, int*)) {
  int value = 0;
  const int code = Call(connection, module, getter, &value);
  return code == Code::kOk ? value : code;
}

/// Call() for a module that has a modulator; `function` also gets the tables of the last settings.
template <typename Function>
int CallPwm(const Connection& connection, int module, Function function) {
  if (const int code = OpenOnce(connection, module); code != Code::kOk) return code;
  server::PwmTables& tables = connection.info().pwm;
  if (tables.present[module] == 0) return DeviceCode::kNoPwm;
  return Call(connection, module, [&](int type, int dsp) { return function(type, dsp, tables); });
}

bool IsPwmChannel(int pwm_channel) {
  return pwm_channel >= 0 && pwm_channel < qxadc::kPwmChannels;
}

/// Leaves the other channels alone: the tables do not tell that the host has switched one off, as that of a killed
/// program.
int SwitchPwm(const Connection& connection, int module, int pwm_channel, bool on) {
  return CallPwm(connection, module, [=](int type, int dsp, server::PwmTables& tables) {
    if (IsPwmChannel(pwm_channel)) tables.running[pwm_channel][module] = on;
    return (on ? qxadc::QxStartPWM : qxadc::QxStopPWM)(type, dsp, pwm_channel == 0, pwm_channel == 1, pwm_channel == 2);
  });
}

}  // namespace

int CDataportCtrl::SetDigOutEnable(int module, int mask) {
  parts_->connection.NoteActivity();
  return Call(parts_->connection, module, qxadc::QxSetDigOutEnable, mask);
}

int CDataportCtrl::GetDigOutEnable(int module) {
  return Ask(parts_->connection, module, qxadc::QxGetDigOutEnable);
}

int CDataportCtrl::GetDigInput(int module) {
  parts_->connection.NoteActivity();
  return Ask(parts_->connection, module, qxadc::QxGetDigInput);
}

int CDataportCtrl::GetDigOutput(int module) {
  parts_->connection.NoteActivity();
  return Ask(parts_->connection, module, qxadc::QxGetDigOutput);
}

int CDataportCtrl::SetDigOutput(int module, int word) {
  parts_->connection.NoteActivity();
  return Call(parts_->connection, module, qxadc::QxSetDigOutput, word);
}

int CDataportCtrl::SetBitDigOutput(int module, int bit) {
  return Call(parts_->connection, module, qxadc::QxSetBitDigOutput, bit);
}

int CDataportCtrl::ClrBitDigOutput(int module, int bit) {
  return Call(parts_->connection, module, qxadc::QxClrBitDigOutput, bit);
}

int CDataportCtrl::GetPWMEnable(int module) {
  const int present = Ask(parts_->connection, module, qxadc::QxFindPWM);
  if (present >= 0) PointAllInfo().pwm.present[module] = present;
  return present;
}

int CDataportCtrl::SetFreqPWM(int module, int rate, int period) {
  // This one opens the module every time.
  server::ClientSlotS* slot = parts_->connection.Slot();
  if (slot && module >= 0 && module < server::kMaxModules) slot->module_opened[module] = 0;
  return CallPwm(parts_->connection, module, [&](int type, int dsp, server::PwmTables& tables) {
    tables.rate[module] = rate;
    tables.period[module] = period;
    return qxadc::QxSetFreqPWM(type, dsp, rate, period);
  });
}

int CDataportCtrl::SetOnDutyPWM(int module, int pwm_channel, int duty, int shift) {
  return CallPwm(parts_->connection, module, [&](int type, int dsp, server::PwmTables& tables) {
    if (IsPwmChannel(pwm_channel)) {
      tables.duty[pwm_channel][module] = duty;
      if (pwm_channel > 0) tables.shift[pwm_channel - 1][module] = shift;
    }
    const auto read = [&] {
      const auto& [duty0, duty1, duty2] = tables.duty;
      const auto& [shift1, shift2] = tables.shift;
      return std::array<int, 5>{duty0[module], duty1[module], duty2[module], shift1[module], shift2[module]};
    };
    std::array<int, 5> sent;
    int status = qxadc::kOk;
    do {  // Again when another program has changed a duty meanwhile: its old one may have come last.
      sent = read();
      status = qxadc::QxSetOnDutyPWM(type, dsp, sent[0], sent[1], sent[2], sent[3], sent[4]);
    } while (status == qxadc::kOk && read() != sent);
    return status;
  });
}

int CDataportCtrl::RegulatorPWM(int module, std::span<const float> data) {
  return CallPwm(parts_->connection, module, [&](int type, int dsp, server::PwmTables&) {
    int count = static_cast<int>(data.size());
    return qxadc::QxRegulatorPWM(type, dsp, data.data(), &count);
  });
}

int CDataportCtrl::StartPWM(int module, int pwm_channel) {
  return SwitchPwm(parts_->connection, module, pwm_channel, true);
}

int CDataportCtrl::StopPWM(int module, int pwm_channel) {
  return SwitchPwm(parts_->connection, module, pwm_channel, false);
}

}  // namespace qelora::dataport
