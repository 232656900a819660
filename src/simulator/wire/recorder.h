#pragma once

#include <QFile>
#include <array>
#include <deque>

#include "simulator/wire/memory_card.h"

namespace qelora::simulator {

/// The firmware that a stand-alone recorder has beyond a module's: the card's commands, the sensor records and the
/// configuration block. It records nothing.
class Recorder {
 public:
  explicit Recorder(const Hardware& hardware);

  /// False for a command that is not a recorder's. Every command ends the replies to the one before.
  bool Take(const qxadc::CardCommand& command);
  /// The blocks of a file are read as they are fetched.
  std::optional<qxadc::CardCommand> NextReply();
  void DropReplies();

  qxadc::SensorChannel ActiveSensor() const;

 private:
  void Reply(qxadc::CommandCode code, bool is_done);
  void List();
  void TakeFileData(const qxadc::CardCommand& command);
  void TakeSensorCommand(const qxadc::CardCommand& command);
  qxadc::CardCommand RecordReply(qxadc::SensorSelection place) const;

  MemoryCard card_;
  qxadc::ConfigBlock config_{};
  std::array<std::array<qxadc::SensorRecord, qxadc::kSlotsInGroup>, qxadc::kSensorGroups> sensors_;
  std::deque<qxadc::CardCommand> replies_;
  QFile read_file_;
  QFile written_file_;
};

}  // namespace qelora::simulator
