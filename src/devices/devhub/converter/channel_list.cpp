#include "devices/devhub/converter/channel_list.h"

#include <algorithm>
#include <map>

#include "devices/devhub/model/object.h"
#include "formats/devices_config.h"
#include "server/dataport/channel_view.h"
#include "server/pathctl/suite_files.h"

namespace qelora::devhub::converter {
namespace {

using dataport::ChannelKind;

FoundChannel ListedChannel(const dataport::CDataportCtrl& control, int index, const QString& parent_key, int number) {
  const Description description{control.Commentary(index), control.Conversion(index), control.Sense(index),
                                control.Reference(index),  control.ShifLevel(index),  control.GetAmplify(index),
                                control.AFCH(index)};
  return {ChannelKey(parent_key, description.name, number), number, index,
          control.Kind(index) != ChannelKind::kSwitchedOff, description};
}

Identity IdentifyListed(const server::ServerInfoS& info, int module) {
  // The demo signals borrow the place of module 0, which may be a real one with all its inputs off.
  return info.DemoMode != 0 ? Identity{.serial = 0} : IdentifyModule(info, module);
}

Description DescribePlaceholder(const Identity& identity, int input, std::span<const formats::DeviceConfig> file) {
  const formats::DeviceConfig* const device = formats::FindDevice(file, identity.type, identity.serial);
  const formats::ChannelConfig* const stored = device ? device->FindChannel(input) : nullptr;
  return DescriptionIn(stored
                           ? *stored
                           : formats::ChannelConfig{
                                 .name = QString("Sig_%1_%2").arg(identity.module + 1).arg(input + 1), .units = "mV"});
}

void AddPlaceholders(const dataport::CDataportCtrl& control, std::vector<FoundModule>& modules) {
  std::optional<std::vector<formats::DeviceConfig>> file;
  for (FoundModule& module : modules) {
    const int inputs = std::min(control.QuanPhChan(module.identity.module), qxadc::kMaxAdcChannels);
    for (int input = 0; input < inputs; ++input) {
      if (std::ranges::count(module.inputs, input, &FoundChannel::physical) > 0) continue;
      if (!file) file = formats::ReadDevicesConfig(pathctl::ConfigPath(formats::kDevicesConfigName));
      module.inputs.push_back({.key = ChannelKey(module.key, {}, input),
                               .physical = input,
                               .description = DescribePlaceholder(module.identity, input, *file)});
    }
    std::ranges::stable_sort(module.inputs, {}, &FoundChannel::physical);
  }
}

}  // namespace

ChannelList ReadChannelList(dataport::CDataportCtrl& control) {
  ChannelList list;
  // An input that is switched on later is listed last, apart from the others of its module.
  std::map<int, FoundModule> modules;
  int sensor_number = 0;
  for (int index = 0, count = control.QuanChan(); index < count; ++index) {
    const std::optional<ChannelKind> kind = control.Kind(index);
    if (kind == ChannelKind::kModbus || kind == ChannelKind::kPulse) {
      list.sensor_channels.push_back(ListedChannel(control, index, TopKey(control.GroupName(index)), sensor_number++));
    } else if (kind == ChannelKind::kOtherPublished) {
      ++sensor_number;
    } else if (kind == ChannelKind::kAdc || kind == ChannelKind::kSwitchedOff) {
      // The control's getters do not tell where a switched-off input belongs.
      const server::ChanEntryS entry = dataport::ChannelView(control.PointAllInfo(), index).entry();
      if (entry.ModuleIndex < 0 || entry.ModuleIndex >= server::kMaxModules) continue;
      if (entry.SubChannel < 0 || entry.SubChannel >= qxadc::kMaxAdcChannels) continue;
      FoundModule& module = modules[entry.ModuleIndex];
      if (module.inputs.empty()) {
        const Identity identity = IdentifyListed(control.PointAllInfo(), entry.ModuleIndex);
        module = {ModuleKey(control.GroupName(index), identity.type), identity};
      }
      module.inputs.push_back(ListedChannel(control, index, module.key, entry.SubChannel));
    }
  }
  for (auto& [_, module] : modules) list.modules.push_back(std::move(module));
  AddPlaceholders(control, list.modules);
  return list;
}

}  // namespace qelora::devhub::converter
