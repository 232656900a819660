#pragma once

#include <cstring>
#include <utility>

#include "drivers/common/parameter_block.h"
#include "drivers/usb/command_channel.h"

namespace qelora::drivers::usb {

/// Where a calibration command goes: it stands in the command's status word.
enum class CalibrationStore : std::uint16_t { kWorking = 1, kLasting = 2 };

/// A module's calibration as one fixed layout, read and written whole.
template <typename Contents>
class CalibrationMemory {
 public:
  explicit CalibrationMemory(CommandChannel& channel) : channel_(channel) {}

  /// Leaves `contents` alone when the exchange fails or the reply has another length.
  StatusWord Read(Contents& contents) {
    qxadc::CardCommand command = Make(Command::kReadCalibration, CalibrationStore::kWorking);
    const StatusWord code = channel_.Exchange(command);
    was_answered_ |= code == 0 || code == status::kRefused;
    was_read_ = code == 0 && command.length == sizeof contents;
    if (was_read_) std::memcpy(&contents, command.payload, sizeof contents);
    return code;
  }

  StatusWord Write(const Contents& contents, CalibrationStore store) {
    qxadc::CardCommand command = Make(Command::kWriteCalibration, store);
    std::memcpy(command.payload, &contents, sizeof contents);
    return channel_.Exchange(command);
  }

  /// For a start: calls `read`, which must use `Read`, while no answer to that has ever come. One that waits long is
  /// tried only once, as the module may not know the command.
  template <typename ReadAgain>
  void MakeUp(ReadAgain read) {
    if (was_answered_ || (!channel_.IsSilent() && std::exchange(has_waited_again_, true))) return;
    read();
  }

  /// Unless the last read succeeded, calls `read`, which must use `Read`. 0 when the module's own contents are known:
  /// nothing else may be written over them.
  template <typename ReadAgain>
  StatusWord Know(ReadAgain read) {
    const StatusWord code = was_read_ ? status::kOk : read();
    return code == 0 && !was_read_ ? status::kRefused : code;
  }

 private:
  static qxadc::CardCommand Make(Command code, CalibrationStore store) {
    qxadc::CardCommand command = MakeCommand(code, sizeof(Contents));
    command.status = static_cast<std::uint16_t>(store);
    return command;
  }

  CommandChannel& channel_;
  bool was_read_ = false;
  bool was_answered_ = false;
  bool has_waited_again_ = false;
};

}  // namespace qelora::drivers::usb
