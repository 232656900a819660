#include "graphs/stripchart/remote.h"

#include <algorithm>

#include "platform/text.h"

namespace qelora::stripchart {

bool Remote::Obey(const unit::UnitCommand& command, Settings& settings) {
  constexpr int kLastExportMode = 5;
  const int number = command.Integer();
  Rows& rows = settings.rows;
  switch (Command{command.code}) {
    case Command::kRowCount:
      if (number < 1 || number > kMostAutomaticRows) return false;
      rows.count = number;
      return true;
    case Command::kChooseRow:
      row_ = std::clamp(number, 0, rows.count - 1);
      return false;
    case Command::kRowKind:
      rows.kinds[row_] = Kind{number};
      return true;
    case Command::kRowChannel:
      rows.channels[row_] = number;
      rows.channel_ids[row_] = frame::kUnknownChannelId;
      return true;
    case Command::kTimeUnit:
      settings.time_unit = TimeUnit{number};
      return true;
    case Command::kInterval:
      settings.interval = std::max(command.value, 0.1);
      return true;
    case Command::kRelativeTime:
      settings.relative_time = number > 0;
      return true;
    case Command::kAxisShift:
      if (!settings.relative_time) return false;
      settings.axis_shift = number > 0;
      return true;
    case Command::kAxisPosition:
      if (!settings.relative_time || !settings.axis_shift) return false;
      settings.axis_position = static_cast<float>(std::clamp(number, 0, 100));
      return true;
    case Command::kWindow:
      settings.window = command.value;
      return true;
    case Command::kShowTable:
      settings.table_shown = number > 0;
      return true;
    case Command::kFileMode:
      settings.file_mode = FileMode{number};
      return true;
    case Command::kUnitPoints:
      settings.unit_points = number;
      return true;
    case Command::kReferenceFrequency:
      settings.reference_hz = command.value;
      return true;
    case Command::kWriteFile:
      settings.write_file = number > 0;
      return true;
    case Command::kFileBase:
      platform::WriteField(settings.file_base, command.text);
      return true;
    case Command::kExportMode:
      export_mode_ = ExportMode{std::clamp(number, 0, kLastExportMode)};
      return false;
    default:
      return false;
  }
}

std::vector<float> Remote::Export(const Settings& settings, const History& history) const {
  switch (export_mode_) {
    case ExportMode::kValue:
      return {history.Value(0, std::clamp(settings.unit_points, 1, history.Length()) - 1)};
    case ExportMode::kPointCount:
      return {static_cast<float>(settings.unit_points)};
    case ExportMode::kZeros:
      return std::vector<float>(settings.unit_points);
    default:
      return {};
  }
}

}  // namespace qelora::stripchart
