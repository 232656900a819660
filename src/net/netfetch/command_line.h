#pragma once

#include <QStringList>
#include <vector>

#include "net/common/link_dialog.h"
#include "net/netfetch/addresses.h"

namespace qelora::netfetch {

/// Some letters of the title are Latin, which sets it apart from any other window of that name.
inline constexpr net::LinkProgram kProgram{
    .instance_name = "QELNetDataClientRunning", .title = "Пpиeмник cигнaлoв", .settings_file = "netfetch00.cfg"};

/// From a second start: wparam is an `Address`, and lparam 0 to connect it or 1 to switch it off.
inline constexpr std::uint32_t WM_RECEIVER_ADDRESS = platform::WM_USER + 55;

struct CommandLine {
  net::StartOptions start;
  std::vector<Address> connect = {};
  std::vector<Address> disconnect = {};
};

CommandLine ParseCommandLine(const QStringList& arguments);

}  // namespace qelora::netfetch
