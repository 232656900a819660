#include "server/acqserver/server_block.h"

#include "formats/one_line.h"
#include "platform/key_value_file.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::acqserver {
namespace {

/// The numbers under the channel's key, which counts from 1.
std::vector<double> NumbersOf(const std::optional<platform::KeyValueFile>& file, int channel) {
  if (!file) return {};
  return platform::LeadingNumbers(file->Value(QString::number(channel + 1)).value_or(QString()));
}

}  // namespace

void ResetServerBlock(const SharedState& state) {
  const auto lock = state.LockTables();
  ServerInfoS& info = state.info();
  info.QuanChan = 0;
  state.ledger().list_revision.Add(state.ledger().list_revision % 2);
  info.DemoMode = 0;
  info.ReaderMode = PlaybackMode::kLive;
  info.ReaderCommand = PlaybackCommand::kIdle;
  info.playback_busy = 0;
  info.StopRequest = 0;
  info.device_fill_level = 0;
  info.start_time = {};
  info.gps_open_file = 0;
  info.gps_satellites = 0;
  info.gps_sync_enabled = 0;
  info.dac_request_count = 0;
  for (DacReqS& request : info.DacReq) request.reopen = request.ReqCount != 0;
  for (VirtChanS& record : info.VirtChan) record.list_index = -1;
  for (int channel = 0; channel < kMaxChannels; ++channel) {
    info.ChanParam[channel] = DefaultParameters(QString("Signal %1").arg(channel + 1));
    info.FileChan[channel].open_file = 0;
  }
  // The new server serves every record as it starts.
  info.virtual_channels_changed.Change(ChangeFlag::kRebuilding, ChangeFlag::kDone);
  info.dac_requests_changed.Change(ChangeFlag::kRebuilding, ChangeFlag::kDone);
  info.status = 1;
}

void ReadCalibration(const QString& folder, ServerInfoS& info) {
  const auto converters = platform::KeyValueFile::Open(folder + "ADC.dat");
  const auto preamplifiers = platform::KeyValueFile::Open(folder + "prus.dat");
  for (int channel = 0; channel < kMaxChannels; ++channel) {
    const auto pair = NumbersOf(converters, channel);
    info.adc_correction[channel] = {pair.empty() ? 1 : pair[0], pair.size() < 2 ? 0 : pair[1]};
    const auto factor = NumbersOf(preamplifiers, channel);
    info.preamplifier_factor[channel] = factor.empty() ? 1 : factor[0];
  }
}

ChanParamS DefaultParameters(const QString& name, QStringView unit) {
  ChanParamS parameters{};
  parameters.Sense = kDefaultSense;
  parameters.Amplify = 1;
  parameters.Reference = kDefaultReference;
  platform::WriteField(parameters.Commentary, formats::OneLine(name));
  platform::WriteField(parameters.Unit, formats::OneLine(unit.toString()));
  return parameters;
}

}  // namespace qelora::acqserver
