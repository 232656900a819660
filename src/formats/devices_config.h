#pragma once

// devices.cfg: the settings that the device manager saves and the data server applies to the modules.
// See docs/formats/devices-cfg.md.

#include <QString>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace qelora::formats {

/// The file's name in the configuration folder.
inline constexpr char kDevicesConfigName[] = "devices.cfg";

/// A module's settings, under the names of their elements. A value that is missing or unreadable is 0, and such a list
/// is empty.
struct DeviceSettings {
  std::uint32_t typeADC = 0;
  std::uint32_t Channel = 0;  ///< Mask of the inputs that are on.
  std::uint32_t ChannelDAC = 0;
  std::uint32_t HCPChannel = 0;  ///< Mask of the inputs that supply their sensor.
  std::uint32_t ModaADC = 0;
  std::uint32_t Rate = 0;  ///< A code, not Hz.
  std::uint32_t RateDAC = 0;
  std::uint32_t sizeInterrupt = 0;
  std::uint32_t sizeInterruptDAC = 0;
  std::vector<std::uint16_t> KodAmplify;  ///< Gain code of each input; the device manager gives 16.
  std::vector<std::uint16_t> PRUS;        ///< Preamplifier switch of each input; the device manager gives 8.
  std::vector<std::uint16_t> Atten;
  std::uint32_t EnaExtFreq = 0;
  std::uint32_t EnaExtStart = 0;
  double ExtOporFreq = 0;
  std::uint32_t ChannelDiff = 0;
  std::uint32_t DigitalInput = 0;
  std::uint32_t DigitalOutput = 0;
  std::uint32_t DigitalOutEnable = 0;
  std::uint32_t EnaExtFreqDAC = 0;
  std::uint32_t EnaExtStartDAC = 0;
  double ExtFreqDAC = 0;
  std::int32_t MasterSync = 0;

  bool operator==(const DeviceSettings&) const = default;
};

/// What the user set for one input. In a file that is read, a missing number is 0 and not the default below.
struct ChannelConfig {
  int id = 0;  ///< The physical input; an element without one stands for the input at its position.
  QString name;
  QString units;
  bool enabled = true;
  double Sense = 0.001;  ///< Volts per unit.
  double Amplify = 1;
  std::int32_t Preamplifier = 0;
  double Reference = 0.001;  ///< The level of 0 dB.
  double Shift = 0;
  QString AFCH{};          ///< Path of the frequency-response correction file; empty for none.
  bool has_edits = false;  ///< For the writer: the file is to learn all of it, also while the input is off.

  bool operator==(const ChannelConfig&) const = default;
};

/// One `Device` element.
struct DeviceConfig {
  QString name;
  int type = 0;
  int serial = 0;
  DeviceSettings settings;
  std::vector<ChannelConfig> channels;

  /// The first channel for a physical input, or null.
  const ChannelConfig* FindChannel(int input) const;

  bool operator==(const DeviceConfig&) const = default;
};

/// The devices of a file; none when it is missing or shorter than 100 bytes. Empty when it cannot be read or is not
/// well formed.
std::optional<std::vector<DeviceConfig>> LoadDevicesConfig(const QString& path);
/// The same, with no devices for a damaged file either.
std::vector<DeviceConfig> ReadDevicesConfig(const QString& path);

/// The first device of that type and serial number, or null.
const DeviceConfig* FindDevice(std::span<const DeviceConfig> devices, int type, int serial);

/// Updates the elements of `devices` and leaves all else in the file as it was. One that is not well formed or of an
/// older version is replaced, and kept under its name with ".bak" added. Of a known channel that is off and has no
/// edits only `enabled` changes. False, with the file untouched, when it exists but cannot be read, or cannot be saved.
[[nodiscard]] bool MergeIntoDevicesConfig(const QString& path, std::span<const DeviceConfig> devices);

}  // namespace qelora::formats
