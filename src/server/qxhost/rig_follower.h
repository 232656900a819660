#pragma once

#include <QByteArray>
#include <QString>
#include <QTimer>
#include <map>
#include <memory>
#include <optional>

#include "server/qxhost/rack.h"
#include "server/qxhost/wire_follower.h"
#include "simulator/simulated_module.h"

namespace qelora::qxhost {

/// Keeps the simulated modules of the rack as a rig file describes them. A bad file is reported and changes nothing.
class RigFollower {
 public:
  RigFollower(Rack& rack, Buses buses, QString path);

 private:
  void Load();
  void Apply(const simulator::Rig& rig);
  /// Each returns whether that calls for a device-change notice.
  bool UnplugMissing(const simulator::Rig& rig);
  bool PlugOrUpdate(const simulator::ModuleSpec& spec);

  Rack& rack_;
  WireFollower wire_follower_;
  const QString path_;
  std::optional<QByteArray> text_;
  std::map<qxadc::Address, std::shared_ptr<simulator::SimulatedModule>> modules_;
  QTimer timer_;
};

}  // namespace qelora::qxhost
