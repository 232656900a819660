#include "qxadc/qxadc.h"
#include "server/dataport/dataport.h"
#include "server/shared/listed_module.h"
#include "server/shared/server_info.h"

namespace qelora::dataport {

using namespace qxadc;

namespace {

/// A module that is open for the length of one method.
class OpenModule {
 public:
  /// `index` -1 - k is DAC module k.
  OpenModule(const server::ServerInfoS& info, int index) : is_dac_(index < 0) {
    if (is_dac_) index = -1 - index;
    if (index >= std::min((is_dac_ ? info.dac_module_count : info.adc_module_count).Load(), server::kMaxModules)) {
      return;
    }
    const server::ModuleS& record = (is_dac_ ? info.ModuleDac : info.Module)[index];
    module_ = {record.Type, record.Dsp, record.Serial};
    open_status_ = QxOpen(module_.type, module_.dsp);
  }
  ~OpenModule() {
    if (open_status_ == kOk) QxClose(module_.type, module_.dsp);
  }
  Q_DISABLE_COPY_MOVE(OpenModule)

  bool IsAdc() const { return open_status_ && !is_dac_; }
  /// The library's answer, or Code::kIndexTooLarge when there is no such ADC module.
  int AdcOpenStatus() const { return IsAdc() ? *open_status_ : Code::kIndexTooLarge; }

  /// Calls whichever of the two functions serves this side of the module, if it has one.
  template <typename... Parameters>
  int Call(int (*for_adc)(int, int, Parameters...), std::type_identity_t<int (*)(int, int, Parameters...)> for_dac,
           std::type_identity_t<Parameters>... arguments) const {
    const auto function = is_dac_ ? for_dac : for_adc;
    return open_status_ && function ? server::CallModule(module_, function, arguments...) : kNotSupported;
  }

 private:
  bool is_dac_;
  server::ListedModule module_{};
  std::optional<int> open_status_;  ///< Empty when the index names no module.
};

/// Sets a switch of an input unless `wanted` is negative, and reads it back.
int SwitchInput(const OpenModule& module, int input, int wanted, decltype(QxSetInputADC) set,
                decltype(QxGetInputADC) get) {
  if (!module.IsAdc()) return Code::kIndexTooLarge;
  if (wanted >= 0) module.Call(set, nullptr, input, wanted);
  int state = 0;
  module.Call(get, nullptr, input, &state);
  return state;
}

/// Code::kOk when the module can supply sensors.
int CheckIcp(const OpenModule& module, int query_failed, int unsupported) {
  if (module.AdcOpenStatus() != kOk) return module.AdcOpenStatus();
  int present = 0;
  if (module.Call(QxFindHCPADC, nullptr, &present) != kOk) return query_failed;
  return present != 0 ? Code::kOk : unsupported;
}

void ExchangeClockRate(const OpenModule& module, int setting, float& rate_hz) {
  if (setting > 0) {
    module.Call(QxSetExtFreqADC, QxSetExtFreqDAC, rate_hz);
  } else if (double clock_hz = 0; module.Call(QxGetExtFreqADC, QxGetExtFreqDAC, &clock_hz) == kOk) {
    rate_hz = static_cast<float>(clock_hz);
  }
}

void ExchangeSwitch(const OpenModule& module, int setting, int& value) {
  if (setting == kExternalStart) module.Call(QxSetEnableExtStartADC, QxSetEnableExtStartDAC, value);
  if (setting == -kExternalStart) module.Call(QxGetEnableExtStartADC, QxGetEnableExtStartDAC, &value);
  if (setting == kExternalClock) module.Call(QxSetEnableExtFreqADC, QxSetEnableExtFreqDAC, value);
  if (setting == -kExternalClock) module.Call(QxGetEnableExtFreqADC, QxGetEnableExtFreqDAC, &value);
  if (setting == kMasterSync) module.Call(QxSetMasterSynchr, nullptr, value);
  if (setting == -kMasterSync) module.Call(QxGetMasterSynchr, nullptr, &value);
}

}  // namespace

float CDataportCtrl::GetFrequency(int module) {
  double rate_hz = 0;
  OpenModule(PointAllInfo(), module).Call(QxGetFreqADC, QxGetFreqDAC, &rate_hz);
  return static_cast<float>(rate_hz);
}

float CDataportCtrl::SetFrequency(int module, float rate_hz) {
  double taken_hz = 0;
  OpenModule(PointAllInfo(), module).Call(QxSetFreqADC, QxSetFreqDAC, rate_hz, &taken_hz);
  return static_cast<float>(taken_hz);
}

float CDataportCtrl::GetNextFreq(int module, int index) {
  double rate_hz = 0;
  OpenModule(PointAllInfo(), module).Call(QxGetListFreqADC, QxGetListFreqDAC, index, &rate_hz);
  return static_cast<float>(rate_hz);
}

int CDataportCtrl::Triger(int module, int setting, int* value, float* rate_hz) {
  const OpenModule open(PointAllInfo(), module);
  if (rate_hz && (setting == kExternalClockRate || setting == -kExternalClockRate)) {
    ExchangeClockRate(open, setting, *rate_hz);
  }
  if (value) ExchangeSwitch(open, setting, *value);
  return Code::kOk;
}

int CDataportCtrl::OnOffChannel(int module, int input, int on) {
  return SwitchInput(OpenModule(PointAllInfo(), module), input, on, QxSetInputADC, QxGetInputADC);
}

int CDataportCtrl::SetSinDiffChannel(int module, int input, int differential) {
  return SwitchInput(OpenModule(PointAllInfo(), module), input, differential, QxSetInputDiffADC, QxGetInputDiffADC);
}

int CDataportCtrl::GetDigBits(int module) {
  int lines = 0;
  OpenModule(PointAllInfo(), module).Call(QxGetQuantityChannelDigPort, nullptr, &lines);
  return lines;
}

int CDataportCtrl::SetICP(int module, int input, int on) {
  const OpenModule open(PointAllInfo(), module);
  const int code = CheckIcp(open, IcpCode::kSetQueryFailed, IcpCode::kSetUnsupported);
  return code == Code::kOk ? open.Call(QxSetHCPADC, nullptr, input, on) : code;
}

int CDataportCtrl::GetICP(int module, int input) {
  const OpenModule open(PointAllInfo(), module);
  if (const int code = CheckIcp(open, IcpCode::kGetQueryFailed, IcpCode::kGetUnsupported); code != Code::kOk) {
    return code;
  }
  int mode = -1;
  open.Call(QxGetHCPADC, nullptr, input, &mode);
  return mode;
}

}  // namespace qelora::dataport
