#include "simulator/wire/recorder.h"

#include <algorithm>

#include "platform/text.h"

namespace qelora::simulator {
namespace {

using qxadc::CardCommand;
using qxadc::CommandCode;

QString FileNameIn(const CardCommand& command) {
  return platform::ReadField(qxadc::Unpack<std::array<char, qxadc::kPayloadBytes>>(command));
}

bool OpenCardFile(QFile& file, const QString& path, QIODevice::OpenMode mode) {
  file.close();
  file.setFileName(path);
  return !path.isEmpty() && file.open(mode);
}

bool IsSensorPlace(qxadc::SensorSelection place) {
  return place.channel >= 0 && place.channel < qxadc::kSensorGroups && place.selector >= 0 &&
         place.selector < qxadc::kSlotsInGroup;
}

}  // namespace

Recorder::Recorder(const Hardware& hardware) : card_(hardware) {
  const auto record = qxadc::Unpack<qxadc::SensorRecord>(qxadc::MakeDescribeChannelReply(hardware.sensor));
  for (auto& group : sensors_) group.fill(record);
}

bool Recorder::Take(const CardCommand& command) {
  using enum CommandCode;
  DropReplies();
  switch (command.code) {
    case kListCard:
      List();
      return true;
    case kReadFile:
      Reply(kReadFile, OpenCardFile(read_file_, card_.Find(FileNameIn(command)), QIODevice::ReadOnly));
      return true;
    case kDeleteFile: {
      const QString path = card_.Find(FileNameIn(command));
      Reply(kDeleteFile, !path.isEmpty() && QFile::remove(path));
      return true;
    }
    case kCreateFile:
      Reply(kCreateFile, OpenCardFile(written_file_, card_.PlaceFor(FileNameIn(command)), QIODevice::WriteOnly));
      return true;
    case kFileData:
      TakeFileData(command);
      return true;
    case kCloseFile:
      Reply(kCloseFile, written_file_.isOpen() && written_file_.flush());
      written_file_.close();
      return true;
    case kRefreshCard:
      card_.RenewInfo();
      Reply(kRefreshCard, true);
      return true;
    case kFormatCard:
      card_.Format();
      return true;
    case kWriteConfigBlock:
    case kDescribeDevice:
    case kWriteSensorRecord:
    case kDescribeChannel:
      TakeSensorCommand(command);
      return true;
    default:
      return false;
  }
}

std::optional<CardCommand> Recorder::NextReply() {
  if (!replies_.empty()) {
    const CardCommand reply = replies_.front();
    replies_.pop_front();
    return reply;
  }
  if (!read_file_.isOpen()) return std::nullopt;
  CardCommand block{.code = CommandCode::kFileDataReply};
  block.length = std::max<qint64>(read_file_.read(reinterpret_cast<char*>(block.payload), qxadc::kPayloadBytes), 0);
  if (block.length == 0) {
    read_file_.close();
    Reply(CommandCode::kCloseFile, true);
  }
  return block;
}

void Recorder::DropReplies() {
  replies_.clear();
  read_file_.close();
}

qxadc::SensorChannel Recorder::ActiveSensor() const {
  return qxadc::ReadDescribeChannelReply(RecordReply(config_.chosen.Selection()));
}

void Recorder::Reply(CommandCode code, bool is_done) {
  replies_.push_back({.code = code, .status = !is_done});
}

void Recorder::List() {
  const QByteArray directory = card_.Directory();
  replies_.push_back(qxadc::Pack(CommandCode::kListCard, directory.size(), card_.Sectors() + qxadc::kReservedSectors));
  replies_.back().status = static_cast<std::uint16_t>(card_.Status());
  for (qsizetype at = 0; at < directory.size(); at += qxadc::kPayloadBytes) {
    Reply(CommandCode::kListCard, true);
    std::ranges::copy(directory.mid(at, qxadc::kPayloadBytes), replies_.back().payload);
  }
}

void Recorder::TakeFileData(const CardCommand& command) {
  if (!written_file_.isOpen()) return;
  const int count = std::clamp(command.length, 0, qxadc::kPayloadBytes);
  if (written_file_.write(reinterpret_cast<const char*>(command.payload), count) != count) written_file_.close();
}

void Recorder::TakeSensorCommand(const CardCommand& command) {
  const auto [place, record] = qxadc::Unpack<qxadc::PlacedSensorRecord>(command);
  if (command.code == CommandCode::kDescribeDevice) {
    replies_.push_back(qxadc::Pack(command.code, sizeof config_, config_));
  } else if (command.code == CommandCode::kDescribeChannel) {
    replies_.push_back(RecordReply(place));
  } else if (command.code == CommandCode::kWriteConfigBlock) {
    config_ = qxadc::Unpack<qxadc::ConfigBlock>(command);
    config_.reported = config_.chosen;
    Reply(command.code, true);
  } else {
    if (IsSensorPlace(place)) sensors_[place.channel][place.selector] = record;
    Reply(command.code, IsSensorPlace(place));
  }
}

CardCommand Recorder::RecordReply(qxadc::SensorSelection place) const {
  if (!IsSensorPlace(place)) return {.code = CommandCode::kDescribeChannel, .status = 1};
  return qxadc::Pack(CommandCode::kDescribeChannel, sizeof(qxadc::SensorRecord),
                     sensors_[place.channel][place.selector]);
}

}  // namespace qelora::simulator
