#include "platform/waiting.h"
#include "qxadc/qxadc.h"
#include "server/dataport/dac_requests.h"
#include "server/dataport/parts.h"
#include "server/shared/clients.h"
#include "server/shared/listed_module.h"

namespace qelora::dataport {

using namespace std::chrono_literals;

namespace {

constexpr auto kRequestTimeout = 6020ms;
constexpr auto kRateTimeout = 1600ms;
constexpr auto kDacPollStep = 16ms;

int CheckDacChannel(const Connection& connection, int dac_channel) {
  const int code = connection.Check();
  return code == Code::kOk ? CheckDacIndex(connection.info(), dac_channel) : code;
}

int CheckAttenuator(const Connection& connection, int dac_channel) {
  const int code = CheckDacChannel(connection, dac_channel);
  const bool is_wrong_connection = !connection.Is(server::ConnectKind::kDac);
  return is_wrong_connection && (code == Code::kOk || code == DacCode::kNoSuchChannel) ? DacCode::kNotDacConnection
                                                                                       : code;
}

}  // namespace

int CDataportCtrl::MaxQuanChanDac() const {
  const int code = parts_->connection.Check();
  return code == Code::kOk ? PointAllInfo().dac_request_count.Load() : code;
}

int CDataportCtrl::IsFreeChanDac(int dac_channel) const {
  if (!parts_->connection.HasServer()) return Code::kNoServer;
  const int code = CheckDacIndex(PointAllInfo(), dac_channel);
  return code == Code::kOk ? PointAllInfo().DacReq[dac_channel].ReqCount.Load() : code;
}

bool CDataportCtrl::IsOutputInUse(int type, int dsp, int output) const {
  const Connection& connection = parts_->connection;
  for (int dac_channel = 0; CheckDacIndex(PointAllInfo(), dac_channel) == Code::kOk; ++dac_channel) {
    const bool is_taken = PointAllInfo().DacReq[dac_channel].ReqCount > 0;
    if (!is_taken && !server::IsDacAbandoned(connection.state(), dac_channel)) continue;
    const std::optional<DacOutput> place = PeekDacOutput(connection, dac_channel);
    if (place ? place->type == type && place->dsp == dsp && place->number == output : is_taken) return true;
  }
  return false;
}

int CDataportCtrl::SetChanDac(int dac_channel) {
  if (const int code = CheckDacChannel(parts_->connection, dac_channel); code != Code::kOk) return code;
  return TakeDacChannel(parts_->connection, dac_channel, kRequestTimeout) ? int{Code::kOk} : DacCode::kNotAnswered;
}

int CDataportCtrl::RemChanDac(int dac_channel) {
  const int code = CheckDacChannel(parts_->connection, dac_channel);
  if (code == Code::kOk) GiveBackDacChannel(parts_->connection, dac_channel, kRequestTimeout);
  return code;
}

int CDataportCtrl::IdChanDac(int dac_channel, int* id) const {
  const Connection& connection = parts_->connection;
  if (const int code = CheckDacChannel(connection, dac_channel); code != Code::kOk) return code;
  const std::optional<DacOutput> output = PeekDacOutput(connection, dac_channel);
  if (!output) {
    connection.info().DacReq[dac_channel].reopen = 1;
    return DacCode::kNoModule;
  }
  if (id) *id = server::DacChannelId(output->type, output->serial, output->number);
  connection.NoteActivity();
  return output->list_index;
}

float CDataportCtrl::FrequencyDac(int dac_channel) const {
  const Connection& connection = parts_->connection;
  const int code = CheckDacChannel(connection, dac_channel);
  if (code == Code::kNotConnected) return DacRateCode::kNotConnected;
  if (code == Code::kNoServer) return DacRateCode::kNoServer;
  if (code == Code::kIndexNegative) return Code::kIndexNegative;
  if (!connection.MayWrite()) return DacRateCode::kReadOnlyConnection;
  if (!connection.Is(server::ConnectKind::kDac)) return DacRateCode::kNotDacConnection;
  if (code != Code::kOk) return DacRateCode::kNoSuchChannel;
  double rate_hz = 0;
  const auto has_rate = [&] {
    const std::optional<DacOutput> output = PeekDacOutput(connection, dac_channel);
    rate_hz =
        output ? connection.info().ModuleDac[output->module_index].Info.dac_rate_hz : double{DacRateCode::kNoModule};
    return rate_hz > 0;
  };
  platform::PollUntil(has_rate, kRateTimeout, kDacPollStep);
  return static_cast<float>(rate_hz);
}

float CDataportCtrl::GetAttenuation(int dac_channel) const {
  if (const int code = CheckAttenuator(parts_->connection, dac_channel); code != Code::kOk) {
    return static_cast<float>(code);
  }
  double factor = 1;
  if (const std::optional<DacOutput> output = PeekDacOutput(parts_->connection, dac_channel)) {
    server::CallModule(output->Module(), qxadc::QxGetAttenDAC, output->number, &factor);
  }
  return static_cast<float>(factor);
}

int CDataportCtrl::SetAttenuation(int dac_channel, float factor) {
  if (const int code = CheckAttenuator(parts_->connection, dac_channel); code != Code::kOk) return code;
  // What a predecessor has queued was meant for the attenuator as it stands, so that opens only when the queue is gone.
  const auto may_move = [&] {
    return !server::IsDacAbandoned(parts_->connection.state(), dac_channel) || factor <= GetAttenuation(dac_channel);
  };
  if (!platform::PollUntil(may_move, kRequestTimeout, kDacPollStep)) return DacCode::kNotAnswered;
  std::optional<DacOutput> output;
  if (!FindDacOutput(parts_->connection, dac_channel, output)) return DacCode::kNotAnswered;
  if (!output) return DacCode::kAttenuatorAbsent;
  double taken = 0;
  const int status = server::CallModule(output->Module(), qxadc::QxSetAttenDAC, output->number, factor, &taken);
  if (status == qxadc::kNotSupported) return DacCode::kAttenuatorAbsent;
  return status == qxadc::kOk ? int{Code::kOk} : DacCode::kNoModule;
}

}  // namespace qelora::dataport
