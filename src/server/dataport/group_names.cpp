#include <QFileInfo>

#include "platform/text.h"
#include "server/dataport/channel_view.h"
#include "server/dataport/dac_requests.h"
#include "server/dataport/parts.h"
#include "server/dataport/published_records.h"
#include "server/shared/clients.h"

namespace qelora::dataport {
namespace {

QString ModelName(int device_type) {
  constexpr std::pair<int, const char*> kModels[] = {{10, "Oltra"}, {12, "Nerva"},  {14, "Kalda"}, {15, "Kalda/Lirra"},
                                                     {16, "Pavla"}, {17, "Quenta"}, {18, "Rinna"}, {19, "Mossa"}};
  for (const auto& [type, name] : kModels) {
    if (type == device_type) return name;
  }
  return {};
}

QString ModuleName(const server::ModuleS& module) {
  return platform::ReadField(module.Name) + " № " + QString::number(module.Serial);
}

QString PlayedGroup(const server::ServerInfoS& info, const server::FileChanS& file) {
  const QString folder = "Files from " + platform::ReadPathField(info.ReaderFolder) + ';';
  if (file.device_type < 0) return folder + kVirtualChannelText;
  if (file.device_serial < 0) return folder + ModelName(file.device_type);
  return folder + ModelName(file.device_type) + " №" + QString::number(file.device_serial);
}

QString InputGroup(const server::ServerInfoS& info, ChannelView view) {
  if (info.DemoMode != 0) return "Демо-режим";
  if (view.Is(ChannelKind::kAdc) || view.Is(ChannelKind::kSwitchedOff)) return ModuleName(view.adc_module());
  return view.Is(ChannelKind::kGone) ? "Отключенное устройство" : "";
}

QString PublisherGroup(const server::SharedState& state, int channel) {
  const server::ServerInfoS& info = state.info();
  const auto record = std::ranges::find_if(info.VirtChan, [&](const server::VirtChanS& candidate) {
    return candidate.owner != platform::kNoWindow && candidate.list_index == channel;
  });
  if (record == info.VirtChan.end()) return {};
  if (record->group_name[0] != 0 && !server::InFileMode(info)) return platform::ReadField(record->group_name);
  const std::optional<int> slot = server::SlotOfOwner(state, record->owner);
  if (!slot) return {};
  const QString program = QFileInfo(platform::ReadField(info.ClientSlot[*slot].program_path)).completeBaseName();
  return "Программа " + (program.isEmpty() ? "xxx" : program);
}

}  // namespace

QString CDataportCtrl::GroupName(int channel) const {
  const Connection& connection = parts_->connection;
  if (connection.CheckChannel(channel) != Code::kOk) return {};
  connection.NoteActivity();
  server::ServerInfoS& info = connection.info();
  const ChannelView view(info, channel);
  if (channel < info.adc_channel_count) {
    return view.IsPlayed() ? PlayedGroup(info, view.file()) : InputGroup(info, view);
  }
  if (channel < info.adc_channel_count + info.dac_channel_count) return "Генератор";
  return connection.state().ReadSettled([&] { return PublisherGroup(connection.state(), channel); });
}

QString CDataportCtrl::DacGroupName(int dac_channel) const {
  if (CheckDacIndex(PointAllInfo(), dac_channel) != Code::kOk) return {};
  const std::optional<DacOutput> output = PeekDacOutput(parts_->connection, dac_channel);
  return output ? ModuleName(PointAllInfo().ModuleDac[output->module_index]) : "Отключенный";
}

}  // namespace qelora::dataport
