#pragma once

#include <optional>

#include "devices/devhub/converter/channel_list.h"
#include "devices/devhub/model/factory.h"
#include "devices/devhub/vinto/map_view.h"

namespace qelora::devhub::converter {

/// Makes nodes of the server's list: modules, their inputs, and the channels of smart sensors. It owns the control
/// through which they all reach the server.
class crawler {
 public:
  explicit crawler(factory& nodes);

  dataport::CDataportCtrl& control() { return control_; }
  UnsavedSettings& unsaved() { return unsaved_; }

  /// For the polling thread. Empty while the server is changing the list.
  std::optional<ChannelList> Gather();
  /// Marks what the list holds as present, and makes what is new. Returns the number of inputs that are on.
  int run(const ChannelList& list, const vinto::MapView& map);

 private:
  void register_channel(const FoundChannel& found);
  void register_sensor_channel(const FoundChannel& found, const vinto::MapView& map);

  factory& factory_;
  dataport::CDataportCtrl control_;
  UnsavedSettings unsaved_;  ///< The window thread's.
  ChannelList last_list_;    ///< The polling thread's.
};

}  // namespace qelora::devhub::converter
