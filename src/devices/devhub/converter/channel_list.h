#pragma once

#include <QString>
#include <vector>

#include "devices/devhub/converter/channel.h"

namespace qelora::devhub::converter {

struct FoundModule {
  QString key;
  Identity identity;
  /// In their order, with a placeholder for each that the server does not list.
  std::vector<FoundChannel> inputs = {};

  bool operator==(const FoundModule&) const = default;
};

/// The server's list, as far as the device manager shows it.
struct ChannelList {
  std::vector<FoundModule> modules;
  std::vector<FoundChannel> sensor_channels;

  bool operator==(const ChannelList&) const = default;
};

/// Any thread may call it. A placeholder is described as devices.cfg has it, or else as the server would.
ChannelList ReadChannelList(dataport::CDataportCtrl& control);

}  // namespace qelora::devhub::converter
