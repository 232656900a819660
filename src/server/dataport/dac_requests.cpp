#include "server/dataport/dac_requests.h"

#include <algorithm>

#include "server/dataport/codes.h"
#include "server/shared/clients.h"
#include "server/shared/sample_time.h"

namespace qelora::dataport {
namespace {

std::optional<DacEcho> FindEcho(const Connection& connection, const server::DacReqS& request) {
  if (!connection.IsListed(request.list_index)) return std::nullopt;
  const server::ChanEntryS& entry = connection.info().ChanEntry[request.list_index];
  if (entry.Kind != server::ChannelKind::kDac || entry.ChanId != request.ChanId || !(entry.Freq > 0)) {
    return std::nullopt;
  }
  const server::PhysChanS& counts = connection.info().PhysChan[request.list_index];
  const float rate_hz = server::ChannelRateHz(connection.info(), request.list_index);
  return DacEcho{.started_s = server::TimeOfSample(counts.StartCount + counts.StartWrittenCount, rate_hz),
                 .now_s = server::TimeOfSample(counts.StartCount + counts.WrittenCount, rate_hz),
                 .millivolts_per_count = entry.Gain,
                 .full_scale_counts = entry.MaxLevel};
}

std::optional<DacOutput> ReadDacOutput(const Connection& connection, int dac_channel) {
  server::DacReqS& request = connection.info().DacReq[dac_channel];
  const int module_index = request.DacModule;
  if (module_index < 0 || module_index >= server::kMaxModules) return std::nullopt;
  if (request.DacOutput < 0 || request.DacOutput >= qxadc::kMaxDacOutputs) return std::nullopt;
  request.last_seen_module = module_index;
  const server::ModuleS& module = connection.info().ModuleDac[module_index];
  return DacOutput{.module_index = module_index,
                   .type = module.Type,
                   .dsp = module.Dsp,
                   .serial = module.Serial,
                   .number = request.DacOutput,
                   .list_index = request.list_index,
                   .echo = FindEcho(connection, request)};
}

/// False when the connection has no slot, cannot get the table lock, or would hold less than nothing.
bool ChangeHolding(const Connection& connection, int dac_channel, int change) {
  const auto lock = connection.state().AwaitTables();
  server::ClientHoldings* holdings = lock ? connection.Holdings() : nullptr;
  if (!holdings || holdings->dac_requests[dac_channel] + change < 0) return false;
  server::ChangeDacHolding(connection.state(), *holdings, dac_channel, change);
  if (change > 0) connection.info().DacReq[dac_channel].reopen = 0;
  return true;
}

/// False as soon as a record plays: the outputs stand still, and the server sees to them when it has ended.
bool AwaitOutputs(const Connection& connection, std::chrono::milliseconds timeout) {
  const server::ServerInfoS& info = connection.info();
  return connection.AwaitServer(info.dac_requests_changed, timeout, [&] { return server::InFileMode(info); });
}

}  // namespace

int CheckDacIndex(const server::ServerInfoS& info, int dac_channel) {
  if (dac_channel < 0) return Code::kIndexNegative;
  if (dac_channel >= std::min(info.dac_request_count.Load(), server::kMaxDacChannels)) return DacCode::kNoSuchChannel;
  return Code::kOk;
}

bool FindDacOutput(const Connection& connection, int dac_channel, std::optional<DacOutput>& output) {
  const SlotLock lock = connection.LockSlot();
  if (!lock) return false;
  output = ReadDacOutput(connection, dac_channel);
  return true;
}

std::optional<DacOutput> PeekDacOutput(const Connection& connection, int dac_channel) {
  return connection.state().ReadSettled([&] { return ReadDacOutput(connection, dac_channel); });
}

bool TakeDacChannel(const Connection& connection, int dac_channel, std::chrono::milliseconds timeout) {
  return ChangeHolding(connection, dac_channel, +1) && AwaitOutputs(connection, timeout);
}

void GiveBackDacChannel(const Connection& connection, int dac_channel, std::chrono::milliseconds timeout) {
  if (ChangeHolding(connection, dac_channel, -1)) AwaitOutputs(connection, timeout);
}

}  // namespace qelora::dataport
