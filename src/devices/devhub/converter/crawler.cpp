#include "devices/devhub/converter/crawler.h"

#include "devices/devhub/vinto/device.h"

namespace qelora::devhub::converter {

crawler::crawler(factory& nodes) : factory_(nodes) {
  control_.Connect();
}

std::optional<ChannelList> crawler::Gather() {
  // A description is taken only once, so it must not be half that of another channel.
  ChannelList list = ReadChannelList(control_);
  if (list != last_list_ && list != ReadChannelList(control_)) return std::nullopt;
  return last_list_ = std::move(list);
}

int crawler::run(const ChannelList& list, const vinto::MapView& map) {
  int enabled = 0;
  for (const FoundModule& module : list.modules) {
    factory_.Register(module.key, Kind::kModule, [&](object& node) {
      if (node.module)
        node.module->Attach(module.identity.module >= 0 ? &control_ : nullptr, module.identity, &unsaved_);
    });
    for (const FoundChannel& input : module.inputs) {
      register_channel(input);
      enabled += input.enabled;
    }
  }
  for (const FoundChannel& found : list.sensor_channels) register_sensor_channel(found, map);
  return enabled;
}

void crawler::register_channel(const FoundChannel& found) {
  factory_.Register(found.key, Kind::kInput, [&](object& node) {
    if (node.kind == Kind::kInput) node.channel->Attach(&control_, &unsaved_, node.parent->module, found);
  });
}

void crawler::register_sensor_channel(const FoundChannel& found, const vinto::MapView& map) {
  factory_.Register(found.key, Kind::kSensorChannel, [&](object& node) {
    if (node.kind != Kind::kSensorChannel) return;
    node.channel->Attach(&control_, nullptr, nullptr, found);
    node.sensor->AttachChannel(map, found.physical);
  });
}

}  // namespace qelora::devhub::converter
