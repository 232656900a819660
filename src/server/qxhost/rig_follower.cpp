#include "server/qxhost/rig_follower.h"

#include <QFileInfo>
#include <algorithm>

#include "platform/files.h"
#include "server/qxhost/reports.h"
#include "simulator/rig_file.h"

namespace qelora::qxhost {
namespace {

/// The text itself is compared, which holds for every way of saving a file and on every file system.
constexpr std::chrono::milliseconds kLookInterval{50};
constexpr qint64 kMostRigBytes = 1 << 20;

}  // namespace

RigFollower::RigFollower(Rack& rack, Buses buses, QString path)
    : rack_(rack), wire_follower_(buses), path_(std::move(path)), text_(platform::ReadWholeFile(path_, kMostRigBytes)) {
  Load();
  timer_.callOnTimeout([this] {
    auto text = platform::ReadWholeFile(path_, kMostRigBytes);
    if (text == text_ || (text && text->isEmpty())) return;  // An empty file is being written.
    text_ = std::move(text);
    Load();
  });
  timer_.start(kLookInterval);
}

void RigFollower::Load() {
  try {
    if (!text_) throw simulator::RigError("не удаётся прочитать файл");
    Apply(simulator::ParseRig(*text_, QFileInfo(path_).absolutePath()));
  } catch (const std::runtime_error& error) {
    ReportError(path_ + ": " + error.what());
  }
}

void RigFollower::Apply(const simulator::Rig& rig) {
  const bool removal = UnplugMissing(rig);
  wire_follower_.UnplugMissing(rig);
  bool arrival = false;
  for (const simulator::ModuleSpec& spec : rig) arrival |= !spec.hardware.wire && PlugOrUpdate(spec);
  wire_follower_.PlugOrUpdate(rig);
  if (!timer_.isActive()) return;  // What is there from the start has not arrived.
  if (removal) ReportDeviceChange(qxadc::DeviceChange::kRemoval);
  if (arrival) ReportDeviceChange(qxadc::DeviceChange::kArrival);
}

bool RigFollower::UnplugMissing(const simulator::Rig& rig) {
  bool notice = false;
  for (auto plugged = modules_.begin(); plugged != modules_.end();) {
    const simulator::Hardware& hardware = plugged->second->Description();
    if (std::ranges::count(rig, hardware, &simulator::ModuleSpec::hardware) > 0) {
      ++plugged;
      continue;
    }
    notice |= !hardware.network;
    rack_.Unplug(plugged->first);
    plugged = modules_.erase(plugged);
  }
  return notice;
}

bool RigFollower::PlugOrUpdate(const simulator::ModuleSpec& spec) {
  const qxadc::Address address{spec.hardware.type, spec.hardware.number};
  if (const auto plugged = modules_.find(address); plugged != modules_.end()) {
    plugged->second->SetSurroundings(spec.surroundings);
    return false;
  }
  auto module = std::make_shared<simulator::SimulatedModule>(spec);
  if (!rack_.Plug(address, spec.hardware.serial, module)) {
    ReportError(QString("нет места для модуля №%1").arg(spec.hardware.serial));
    return false;
  }
  modules_[address] = std::move(module);
  return !spec.hardware.network;
}

}  // namespace qelora::qxhost
