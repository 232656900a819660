#pragma once

// The files of the connection tools; docs/formats/connection-lists.md describes them.

#include <QString>
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "devices/common/net_device.h"

namespace qelora::devices {

inline constexpr char kBrokerListName[] = "ethbroker.cfg";
inline constexpr char kWizardSettingsName[] = "ethsetup.cfg";
inline constexpr char kBtSettingsName[] = "btsetup1.cfg";

/// The records with the numbers that the file gives them. Empty when it cannot be read.
std::optional<std::vector<NetDeviceEntry>> ReadBrokerList(const QString& path);
[[nodiscard]] bool WriteBrokerList(const QString& path, std::span<const NetDeviceEntry> entries);

struct WizardSettings {
  int count = 0;
  bool only_checked = true;
  /// Those beyond the count keep their values, but take part in nothing.
  std::vector<NetDeviceEntry> entries = std::vector<NetDeviceEntry>(kMostNetDevices);
};

/// What the file lacks keeps its default.
WizardSettings ReadWizardSettings(const QString& path);
[[nodiscard]] bool WriteWizardSettings(const QString& path, const WizardSettings& settings);

inline constexpr int kBtSlots = 10;

struct SlotTimeouts {
  int open_ms = 2000;
  int command_ms = 1500;

  bool operator==(const SlotTimeouts&) const = default;
};
using BtSettings = std::array<SlotTimeouts, kBtSlots>;

/// What the file lacks keeps its default.
BtSettings ReadBtSettings(const QString& path);
[[nodiscard]] bool WriteBtSettings(const QString& path, const BtSettings& settings);

}  // namespace qelora::devices
