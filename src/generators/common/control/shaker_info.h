#pragma once

#include <QString>
#include <algorithm>
#include <array>
#include <optional>
#include <vector>

/// The limits of a shaker, and their two files. See docs/formats/shaker-files.md.
namespace qelora::shaker {

struct SHAKERINFO {
  float displacement_up_mm = 0;
  float displacement_down_mm = 0;  ///< A magnitude.
  float velocity_m_s = 0;
  float acceleration_g = 0;
  float min_frequency_hz = 0;
  float max_frequency_hz = 0;
  float voltage_v = 0;  ///< Of the generator.
  QString orientation = {};
  QString name = {};

  float SmallerDisplacementMm() const { return std::min(displacement_up_mm, displacement_down_mm); }
  float VelocityMmS() const { return velocity_m_s * 1000; }
  float VoltageMv() const { return voltage_v * 1000; }

  bool operator==(const SHAKERINFO&) const = default;
};

/// The numbers in the order of both files.
inline constexpr std::array kShakerNumbers{&SHAKERINFO::displacement_up_mm, &SHAKERINFO::displacement_down_mm,
                                           &SHAKERINFO::velocity_m_s,       &SHAKERINFO::acceleration_g,
                                           &SHAKERINFO::min_frequency_hz,   &SHAKERINFO::max_frequency_hz,
                                           &SHAKERINFO::voltage_v};

inline constexpr char kShakerFile[] = "shaker.cfg";
inline constexpr char kCatalogueFile[] = "shakers.cfg";
inline constexpr int kLongestShakerText = 19;
inline constexpr std::size_t kMostShakers = 200;

/// A number as the files and the editor show it: with one decimal, unless that would change it.
QString ShakerNumberText(float value);

/// For a test: empty unless the file is whole and its limits allow any motion.
std::optional<SHAKERINFO> ReadShakerFile(const QString& path);
/// The user's shaker or, on the example rig and while there is none, the template's.
std::optional<SHAKERINFO> ReadShakerInUse();

/// What an editor holds its entries to: anything while no shaker is known, since a test refuses to start then.
SHAKERINFO EntryLimits(const SHAKERINFO& shaker);

QString MinFrequencyMessage(const SHAKERINFO& shaker);
QString MaxFrequencyMessage(const SHAKERINFO& shaker);
/// One of those two, when the frequency is outside the shaker's range.
std::optional<QString> CheckFrequency(double frequency_hz, const SHAKERINFO& shaker);

// What the user is told of a value that the shaker cannot follow.
QString AccelerationMessage(const SHAKERINFO& shaker);
QString VelocityMessage(const SHAKERINFO& shaker);
QString DisplacementMessage(double limit_mm);

/// The peaks of a motion.
struct Motion {
  double acceleration_g = 0;
  double velocity_m_s = 0;
  double displacement_mm = 0;
};
/// The first limit of the shaker that the motion exceeds.
std::optional<QString> CheckMotion(const Motion& motion, const SHAKERINFO& shaker);

/// For a frequency that the inputs are too slow for, or their records too short.
QString UnmeasurableMessage(double frequency_hz);

/// The journal's row, and the test log's line.
QString ShakerJournalText(const SHAKERINFO& shaker);
QString ShakerLogLine(const SHAKERINFO& shaker);

void SetDefaultShaker(SHAKERINFO& shaker);
/// Brings the numbers into the editor's ranges, and cuts the texts to their length.
void ClampShaker(SHAKERINFO& shaker);

/// For the editor: whatever the file holds, made valid for editing. The default when it cannot be read.
SHAKERINFO ReadCurrentShaker(const QString& path);
[[nodiscard]] bool WriteCurrentShaker(const QString& path, const SHAKERINFO& shaker);

/// Rows that are incomplete or hold a negative limit are passed over.
std::vector<SHAKERINFO> ReadShakerCatalogue(const QString& path);
[[nodiscard]] bool WriteShakerCatalogue(const QString& path, const std::vector<SHAKERINFO>& shakers);

}  // namespace qelora::shaker
