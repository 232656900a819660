#pragma once

#include <QString>
#include <optional>
#include <span>
#include <vector>

#include "generators/common/control/shaker_info.h"
#include "generators/randshake/profile.h"

namespace qelora::randshake {

/// A profile at 100 % and its tolerance lines, in g²/Hz.
struct ProfileCurves {
  std::vector<float> density = {};
  std::vector<float> upper = {};
  std::vector<float> lower = {};
};

/// The profile on an even grid from its first breakpoint to its last. It is empty when the breakpoints are not valid.
struct Preview {
  static constexpr int kPoints = 4000;

  Preview() = default;
  explicit Preview(const RandomProfile& profile);

  ProfileCurves curves;
  double first_hz = 0;
  double last_hz = 0;
  /// Over all three curves.
  double lowest = 0;
  double highest = 0;
  double rms_g = 0;
};

/// The profile on the lines of the analysers; outside its band they are 0.
struct Target {
  Target(const RandomProfile& profile, double rate_hz);

  int BandLines() const { return last_line - first_line + 1; }
  /// The band's part of a spectrum; empty for none.
  std::span<const float> Band(std::span<const float> spectrum) const;
  /// The RMS of a density, from the band's first line up to, but without, its last. That of `curves.density` is the
  /// profile's own, however few lines the band has.
  double RmsOf(std::span<const float> spectrum) const;

  Preview preview;
  ProfileCurves curves;
  double spacing_hz;
  int first_line = 0;
  int last_line = -1;

 private:
  double SumOf(std::span<const float> spectrum) const;

  /// What each line stands for in a sum over the band.
  double line_width_hz_ = 0;
};

/// Why the profile must not run on this shaker; empty when it may.
std::optional<QString> CheckForStart(const RandomProfile& profile, const shaker::SHAKERINFO& shaker, double rate_hz);

}  // namespace qelora::randshake
