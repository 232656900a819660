#include "simulator/sensors/rig_board_bus.h"

#include <QFileInfo>
#include <QJsonDocument>
#include <algorithm>

#include "platform/files.h"
#include "simulator/json_node.h"

namespace qelora::simulator {

RigBoardBus::RigBoardBus(QString path, const platform::Clock& clock, ErrorSink report)
    : path_(std::move(path)), clock_(clock), report_(std::move(report)) {
  Reload();
}

std::vector<drivers::BoardInfo> RigBoardBus::List() {
  std::vector<drivers::BoardInfo> list;
  for (const auto& board : boards_) list.push_back(board->spec().info);
  return list;
}

bool RigBoardBus::TakeChange() {
  return Reload();
}

std::unique_ptr<drivers::SerialBoard> RigBoardBus::OpenSerial(const drivers::BoardInfo& board) {
  SimulatedBoard* const found = Find(board);
  return found ? found->OpenSerial() : nullptr;
}

std::unique_ptr<drivers::SpiBoard> RigBoardBus::OpenSpi(const drivers::BoardInfo& board) {
  SimulatedBoard* const found = Find(board);
  return found ? found->OpenSpi() : nullptr;
}

std::optional<in_addr> RigBoardBus::GatewayAdapter() const {
  const std::lock_guard lock(adapter_mutex_);
  return adapter_;
}

bool RigBoardBus::Reload() {
  constexpr qint64 kMostBytes = 1 << 20;
  // A file that is unreadable or no JSON at all is reported by the modules' host, which reads it too.
  const QByteArray text = platform::ReadWholeFile(path_, kMostBytes).value_or(text_);
  if (std::exchange(text_, text) == text || !QJsonDocument::fromJson(text).isObject()) return false;
  try {
    return Apply(ParseSensorRig(text, QFileInfo(path_).path()));
  } catch (const RigError& error) {
    report_(path_ + ": " + error.what());
    return false;
  }
}

bool RigBoardBus::Apply(SensorRig rig) {
  std::vector<std::shared_ptr<SimulatedBoard>> before = std::exchange(boards_, {});
  const int location_before = last_location_;
  for (BoardSpec& spec : rig.boards) {
    const auto same = std::ranges::find(before, spec.text, [](const auto& board) { return board->spec().text; });
    if (same == before.end()) {
      spec.info.location = ++last_location_;
      boards_.push_back(std::make_shared<SimulatedBoard>(std::move(spec), clock_));
    } else {
      boards_.push_back(*same);
      before.erase(same);
    }
  }
  for (const auto& unplugged : before) unplugged->is_plugged = false;

  const std::lock_guard lock(adapter_mutex_);
  adapter_ = rig.gateway_adapter;
  return !before.empty() || last_location_ != location_before;
}

SimulatedBoard* RigBoardBus::Find(const drivers::BoardInfo& board) const {
  const auto found = std::ranges::find(boards_, board, [](const auto& each) { return each->spec().info; });
  return found == boards_.end() ? nullptr : found->get();
}

}  // namespace qelora::simulator
