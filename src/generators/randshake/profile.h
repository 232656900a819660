#pragma once

#include <QString>
#include <array>
#include <optional>
#include <span>
#include <vector>

namespace qelora::randshake {

/// How many rows each table of a profile holds.
inline constexpr int kMostRows = 100;

/// A breakpoint. Its tolerances are those of the segment that ends at it.
struct PSDPOINT {
  double frequency_hz = 0;
  double density = 0;  ///< g²/Hz
  double upper_db = 3;
  double lower_db = -3;

  bool operator==(const PSDPOINT&) const = default;
};

/// A tone on top of the noise. It sweeps from the first frequency to the second and back.
struct SINUSINFO {
  double first_hz = 0;
  double second_hz = 0;
  double amplitude_g = 0;  ///< At 100 %.
  double octaves_per_minute = 0;

  bool operator==(const SINUSINFO&) const = default;
};

struct STAGEINFO {
  double duration_s = 0;
  double level_percent = 100;  ///< A share of the profile's power.
  /// Whether the level moves there over the stage, from that of the stage before.
  bool is_smooth = true;

  bool operator==(const STAGEINFO&) const = default;
};

struct RandomProfile {
  bool is_logarithmic = false;
  int lines = 2048;
  std::vector<PSDPOINT> points = {};
  std::vector<SINUSINFO> tones = {};
  std::vector<STAGEINFO> stages = {};
  int averages = 1;

  bool operator==(const RandomProfile&) const = default;
};

/// The numbers of lines that a test at this rate may have.
std::array<int, 4> OfferedLines(double rate_hz);
double LineSpacingHz(int lines, double rate_hz);
int LeastAverages(int lines, double rate_hz);
/// Gives the profile a number of lines that is offered, and at least the averages that go with it.
void FitToRate(RandomProfile& profile, double rate_hz);

/// Rounds the tables as the editors show them, and drops the rows that are not in use: breakpoints and tones from the
/// first one without a frequency or an amplitude, and each stage without a duration.
void TidyTables(RandomProfile& profile);

double TotalTime(std::span<const STAGEINFO> stages);
/// A level's share of the power in dB, and its inverse. 0 reads as `kLeastLevelDb`.
double LevelDecibels(double share);
double LevelShare(double decibels);
/// That of 0.1 %, the least level that a stage can have.
inline constexpr double kLeastLevelDb = -30;

/// Why the breakpoints describe no spectrum; empty when they do.
std::optional<QString> CheckBreakpoints(const RandomProfile& profile);

}  // namespace qelora::randshake
