#pragma once

#include <QStringList>

#include "net/common/link_dialog.h"

namespace qelora::netpublish {

/// Some letters of the title are Latin, which sets it apart from any other window of that name.
inline constexpr net::LinkProgram kProgram{
    .instance_name = "QELNetDataSenderRunning", .title = "Пepeдaтчик cигнaлoв", .settings_file = "netpublish00.cfg"};

/// From a second start: wparam is the `Option`, and lparam its value.
inline constexpr std::uint32_t WM_SENDER_OPTION = platform::WM_USER + 55;
enum Option { kLogLevelOption = 0, kCompressionOption = 1 };

struct CommandLine {
  net::StartOptions start;
  int log_level = 0;
  bool compresses = true;
  QString description = {};
};

CommandLine ParseCommandLine(const QStringList& arguments);

}  // namespace qelora::netpublish
