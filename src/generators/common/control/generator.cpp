#include "generators/common/control/generator.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "generators/common/control/channel_setup.h"
#include "generators/common/control/templates.h"
#include "platform/registry.h"
#include "platform/text.h"
#include "platform/waiting.h"
#include "qxadc/qxadc.h"
#include "server/dataport/dataport.h"
#include "server/logviewctl/logviewctl.h"
#include "server/shared/listed_module.h"
#include "server/shared/server_info.h"

namespace qelora::shaker {
namespace {

constexpr std::uint32_t kNoAttenuatorEventId = 0xC0020008;
constexpr std::chrono::seconds kRateChangeTimeout{6};
constexpr std::chrono::seconds kReturnTimeout{4};
constexpr std::chrono::milliseconds kPollStep{10};

/// It stands for the shaker, like the limits that the programs share.
constexpr char kChosenOutput[] = "ShakerOutput";

/// Modules of this type are not asked for an attenuator, and are taken only when there is no other.
bool IsLastResort(int type) {
  return type % 100 == 1;
}

/// Calls QxADC with the module open. False when that fails, or another module has its number by now.
template <typename... Parameters>
bool CallModule(const GENERATORINFO& output, int (*function)(int, int, Parameters...),
                std::type_identity_t<Parameters>... arguments) {
  if (qxadc::QxOpen(output.type, output.device_number) != qxadc::kOk) return false;
  const int status = server::CallModule({output.type, output.device_number, output.serial}, function, arguments...);
  qxadc::QxClose(output.type, output.device_number);
  return status == qxadc::kOk;
}

std::optional<int> FirstChannelOfModule(const dataport::CDataportCtrl& port, ChannelId output) {
  for (int channel = 0; channel < port.QuanChan(); ++channel) {
    const ChannelId id = port.ChannelId(channel).value_or(0);
    if (ModuleSerial(id) == ModuleSerial(output) && ModuleType(id) == ModuleType(output)) return channel;
  }
  return std::nullopt;
}

Generator::RateChange ChangeRate(const dataport::CDataportCtrl& port, const GENERATORINFO& output,
                                 int (*set)(int, int, double, double*), double wanted_hz,
                                 const std::function<double()>& server_rate) {
  using enum Generator::RateChange;
  // Its rates would be taken for the module's, which gets those of devices.cfg after it.
  const auto is_record_open = [&] { return port.IsFileGPS() != 0; };
  if (is_record_open() || server_rate() == wanted_hz) return kNotNeeded;
  const auto is_right = [&](double rate_hz) { return std::abs(rate_hz - wanted_hz) <= 1; };
  double taken_hz = 0;
  if (!CallModule(output, set, wanted_hz, &taken_hz) || !is_right(taken_hz)) return kFailed;
  const auto is_decided = [&] { return is_record_open() || is_right(server_rate()); };
  if (!platform::PollUntil(is_decided, kRateChangeTimeout, kPollStep)) return kFailed;
  return is_record_open() ? kNotNeeded : kMade;
}

}  // namespace

QString RateText(double rate_hz) {
  return QString::number(rate_hz / 1000) + " кГц";
}

std::vector<GENERATORINFO> Generator::List() const {
  std::vector<GENERATORINFO> outputs;
  for (int dac_channel = 0; dac_channel < port_.MaxQuanChanDac(); ++dac_channel) {
    GENERATORINFO output{.dac_channel = dac_channel};
    port_.IdChanDac(dac_channel, &output.id);
    output.type = ModuleType(output.id);
    const std::optional<int> channel = FirstChannelOfModule(port_, output.id);
    if (!IsSupportedModule(output.type) || !channel) continue;
    output.device_number = port_.NumDSP(*channel);
    output.serial = port_.PointAllInfo().Module[std::max(port_.NumModule(*channel), 0)].Serial;
    output.device = port_.GroupName(*channel);
    int present = 0;
    output.has_attenuator = CallModule(output, qxadc::QxFindSoftAtten, &present) && present != 0;
    outputs.push_back(output);
  }
  return outputs;
}

bool Generator::IsTaken(const GENERATORINFO& output) const {
  // A module that replaces another gets the place that was taken for that one.
  const bool is_own_place = held_ && held_->dac_channel == output.dac_channel;
  return !is_own_place && port_.IsFreeChanDac(output.dac_channel) != 0;
}

bool Generator::Holds(const GENERATORINFO& output) const {
  return held_ && held_->id == output.id && held_->dac_channel == output.dac_channel;
}

bool Generator::IsAnyAway() const {
  for (int dac_channel = 0; dac_channel < port_.MaxQuanChanDac(); ++dac_channel) {
    if (port_.IdChanDac(dac_channel) == dataport::DacCode::kNoModule) return true;
  }
  return false;
}

ChannelId Generator::Chosen() {
  if (IsExampleRun()) return 0;
  return platform::RegistryKey(platform::Hive::kCurrentUser).Read(kChosenOutput).value_or("").toInt();
}

void Generator::Choose() const {
  if (!held_ || IsExampleRun()) return;
  platform::RegistryKey(platform::Hive::kCurrentUser).Write(kChosenOutput, QString::number(held_->id));
}

void Generator::TakeChosen() {
  const ChannelId wanted = Chosen();
  std::vector<GENERATORINFO> outputs;
  // While the server looks for its modules anew, their outputs are away for a moment.
  const auto is_settled = [&] {
    const bool is_any_away = IsAnyAway();
    outputs = List();
    if (wanted != 0) std::erase_if(outputs, [&](const GENERATORINFO& output) { return output.id != wanted; });
    return !outputs.empty() || !is_any_away;
  };
  platform::PollUntil(is_settled, kReturnTimeout, kPollStep);
  std::optional<GENERATORINFO> chosen;
  for (const GENERATORINFO& output : outputs) {
    if (!IsLastResort(output.type) && !output.has_attenuator) {
      logviewctl::CLogviewctlCtrl::AddMessage(logviewctl::EventType::kWarning, kNoAttenuatorEventId,
                                              QString::asprintf("Генератор %d на устройстве %s не имеет аттенюатора!",
                                                                output.dac_channel, qUtf8Printable(output.device)));
      continue;
    }
    chosen = output;
    if (!IsLastResort(output.type)) break;
  }
  if (!chosen || IsTaken(*chosen)) return;
  Take(*chosen);
  if (held_) port_.SetAttenuation(held_->dac_channel, 1);
}

void Generator::Take(const GENERATORINFO& output) {
  port_.SetChanDac(output.dac_channel);
  // Refused, as while a stopped program keeps a lock. The code is the same when the output only comes late.
  if (port_.IsFreeChanDac(output.dac_channel) == 0) return;
  const std::optional<GENERATORINFO> before = std::exchange(held_, output);
  // Last, as that may be the same place: free for a moment, a program that waits for an output would take it too.
  if (before) port_.RemChanDac(before->dac_channel);
}

void Generator::Release() {
  if (held_) port_.RemChanDac(held_->dac_channel);
  held_.reset();
}

bool Generator::IsPresent() const {
  ChannelId id = 0;
  return held_ && port_.IdChanDac(held_->dac_channel, &id) >= 0 && id == held_->id;
}

QString Generator::ModuleText() const {
  if (!held_) return {};
  char model[16] = {};
  int serial = 0;
  CallModule(*held_, qxadc::QxGetNameDevice, model, sizeof model);
  CallModule(*held_, qxadc::QxGetSerialNumberDSP, &serial);
  return platform::ReadField(model) + ' ' + QString::number(serial);
}

Generator::RateChange Generator::SetOutputRate(double rate_hz) {
  if (!held_) return RateChange::kNotNeeded;
  return ChangeRate(port_, *held_, qxadc::QxSetFreqDAC, rate_hz,
                    [this] { return port_.FrequencyDac(held_->dac_channel); });
}

Generator::RateChange Generator::SetInputRate(double rate_hz) {
  if (!held_) return RateChange::kNotNeeded;
  return ChangeRate(port_, *held_, qxadc::QxSetFreqADC, rate_hz, [this] { return InputRate(); });
}

float Generator::InputRate() const {
  return port_.Frequency(port_.IdChanDac(held_->dac_channel));
}

}  // namespace qelora::shaker
