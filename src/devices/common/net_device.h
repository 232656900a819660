#pragma once

#include <netinet/in.h>

#include <QString>
#include <optional>
#include <span>

namespace qelora::devices {

/// The instance mutexes of the two Ethernet programs. The window message of the first name ends the tray server.
inline constexpr char kEthbrokerEvent[] = "QxEthbrokerEvent";
inline constexpr char kEthsetupEvent[] = "QxEthsetupEvent";
/// With which the tray server starts the wizard.
inline constexpr char kShortWizardSwitch[] = "-s";

inline constexpr int kMostNetDevices = 1024;
inline constexpr int kFirstNetDsp = 67;
inline constexpr char kNoAddress[] = "0.0.0.0";

/// One Ethernet module, as the lists carry it.
struct NetDeviceEntry {
  int type = 14;
  int dsp = kFirstNetDsp;
  int open_timeout_ms = 60'000;
  int command_timeout_ms = 10'000;
  QString address = kNoAddress;  ///< Always dotted: see `EntryAddress`.
  int port = 1808;

  bool IsEmpty() const { return address == QLatin1String(kNoAddress); }
  /// Whether it has an address, and a type for which there are numbers.
  bool CanBeOpened() const;

  bool operator==(const NetDeviceEntry&) const = default;
};

std::optional<in_addr> ParseAddress(const QString& text);
/// The text if it is a dotted IPv4 address, else that of an empty entry.
QString EntryAddress(const QString& text);

/// Numbers the modules of each type from 67, in list order.
void AssignDspNumbers(std::span<NetDeviceEntry> entries);

/// Gives an entry another type, and the lowest number from 67 that no entry of that type has.
void CorrectType(std::span<NetDeviceEntry> entries, std::size_t index, int type);

}  // namespace qelora::devices
