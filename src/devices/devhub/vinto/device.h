#pragma once

#include <QObject>
#include <functional>
#include <thread>

#include "devices/devhub/vinto/config.h"
#include "devices/devhub/vinto/map_view.h"

namespace qelora::devhub::vinto {

/// An interface board or gateway, which has a row in mbbridge's table, or a smart sensor, named by one of its channels.
class device : public QObject {
  Q_OBJECT

 public:
  void AttachBoard(MapView map, int index);
  void AttachChannel(MapView map, int channel_number);

  bool is_board() const { return index_ != kNone; }
  bool is_channel() const { return channel_number_ != kNone; }

  /// As the board's name has it; empty for a sensor.
  QString board_serial() const;
  bool is_gateway() const;
  /// Only a gateway can be switched off.
  bool active() const;
  void set_active(bool active);

  /// Asks mbbridge for the configuration, in place of any earlier request. `deliver` gets it on another thread, if it
  /// ever comes.
  void request_config(std::function<void(config)> deliver);
  /// Returns at once, and nothing is delivered afterwards.
  void cancel_request() { worker_ = {}; }
  /// Has mbbridge write what was edited, and looks at what it then reads back. Only for one who has got this device's
  /// configuration: else the mapping holds another's.
  void request_write();

 signals:
  /// From another thread: the device does not hold what was written.
  void Refused(const QString& text);

 private:
  void CheckWrite(const formats::SensorMap::Area& wanted, const std::stop_token& stop);

  MapView map_;
  int index_ = kNone;
  int channel_number_ = kNone;
  // As last read.
  config config_;
  formats::SensorMap::Area values_{};
  std::jthread worker_;
  std::jthread write_check_;
};

}  // namespace qelora::devhub::vinto
