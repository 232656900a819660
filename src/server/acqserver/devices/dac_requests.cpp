#include "server/acqserver/devices/dac_requests.h"

#include <algorithm>
#include <array>

namespace qelora::acqserver {
namespace {

int OutputCount(const Module& module) {
  return std::min<int>(module.info.dac_outputs, qxadc::kMaxDacOutputs);
}

/// The output that each record is to serve.
using Assignment = std::array<std::optional<HeldOutput>, kMaxDacChannels>;

Assignment Assign(const ServerInfoS& info, std::span<const Module> dac_modules) {
  Assignment assigned;
  std::vector<HeldOutput> outputs;
  for (int index = 0; index < std::ssize(dac_modules); ++index) {
    const Module& module = dac_modules[index];
    for (int output = 0; output < OutputCount(module); ++output) {
      const std::int32_t id = DacChannelId(module.type, module.serial, output);
      const auto record = static_cast<int>(std::ranges::find(info.DacReq, id, &DacReqS::ChanId) - info.DacReq.begin());
      const bool is_known = record < kMaxDacChannels && !assigned[record];
      outputs.push_back({is_known ? record : -1, index, output, id});
      if (is_known) assigned[record] = outputs.back();
    }
  }
  // A new output follows the one before it.
  int record = 0;
  for (HeldOutput& output : outputs) {
    if (output.request >= 0) record = output.request;
    while (record < kMaxDacChannels && assigned[record]) ++record;
    if (output.request >= 0 || record == kMaxDacChannels) continue;
    output.request = record;
    assigned[record] = output;
  }
  return assigned;
}

}  // namespace

std::vector<HeldOutput> AssignDacRequests(const SharedState& state, std::span<const Module> dac_modules) {
  const auto lock = state.LockTables();
  ServerInfoS& info = state.info();
  const Assignment assigned = Assign(info, dac_modules);
  for (int record = 0; record < kMaxDacChannels; ++record) {
    DacReqS& request = info.DacReq[record];
    request.DacModule = assigned[record] ? assigned[record]->module : -1;
    if (!assigned[record]) continue;
    request.DacOutput = assigned[record]->output;
    request.ChanId = assigned[record]->id;
    info.dac_request_count = std::max(info.dac_request_count.Load(), record + 1);
  }

  std::vector<HeldOutput> held;
  for (int record = 0; record < info.dac_request_count; ++record) {
    DacReqS& request = info.DacReq[record];
    state.ledger().dac_abandoned[record] = 0;  // No DAC starts before its ring has been silenced.
    request.count_at_last_start = request.ReqCount;
    if (request.ReqCount != 0) held.push_back({record, request.DacModule, request.DacOutput, request.ChanId});
  }
  return held;
}

void SwitchOutputs(std::span<const Module> dac_modules, std::span<const HeldOutput> held) {
  for (int index = 0; index < std::ssize(dac_modules); ++index) {
    const Module& module = dac_modules[index];
    for (int output = 0; output < OutputCount(module); ++output) {
      const bool wanted = std::ranges::any_of(
          held, [&](const HeldOutput& channel) { return channel.module == index && channel.output == output; });
      int on = 0;
      qxadc::QxGetOutputDAC(module.type, module.dsp, output, &on);
      if ((on != 0) != wanted) qxadc::QxSetOutputDAC(module.type, module.dsp, output, wanted);
    }
  }
}

void OrphanDacRequests(const SharedState& state, int dac_module) {
  for (DacReqS& request : state.info().DacReq) {
    if (request.DacModule.Change(dac_module, -1)) request.reopen = 1;
  }
}

}  // namespace qelora::acqserver
