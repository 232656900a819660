#pragma once

#include <QString>
#include <cstddef>
#include <cstdint>

namespace qelora::sigsweep {

inline constexpr char kSettingsName[] = "signalscannerparams.cfg";
inline constexpr int kLongestDurationSeconds = 86400;

/// What a scan looks at; stored as it stands. Each flag is 1 or 0.
#pragma pack(push, 2)
struct ScanSettings {
  char16_t identity[200] = u"sigsweep.exe";
  std::uint8_t scan_all = 0;
  std::uint8_t unused1 = 0;
  char16_t folder[200] = {};
  std::uint8_t include_temporary = 0;
  std::uint8_t include_system = 0;
  std::uint8_t filter_duration = 0;
  std::uint8_t unused2 = 0;
  std::int32_t min_duration_s = 0;
  std::int32_t max_duration_s = kLongestDurationSeconds;
};
#pragma pack(pop)
static_assert(sizeof(ScanSettings) == 814);
static_assert(offsetof(ScanSettings, folder) == 402);
static_assert(offsetof(ScanSettings, include_temporary) == 802);
static_assert(offsetof(ScanSettings, min_duration_s) == 806);

/// The defaults when the file is missing or has another size.
ScanSettings LoadScanSettings(const QString& path);
[[nodiscard]] bool SaveScanSettings(const QString& path, const ScanSettings& settings);

/// The chosen folder. While there is none it is that of all sessions, as any save may have begun an empty one.
QString ChosenFolder(const ScanSettings& settings);

}  // namespace qelora::sigsweep
