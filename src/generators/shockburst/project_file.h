#pragma once

#include <variant>

#include "generators/shockburst/profile.h"

/// A .qbz file; see docs/formats/shaker-files.md.
namespace qelora::shockburst {

struct Project {
  BURSTPROFILE profile = {};
  /// Of its accelerations; empty for that of the control channel.
  QString unit = {};

  bool operator==(const Project&) const = default;
};

/// The numbers that the file lacks stay as in `current`, and all have yet to be brought into their ranges.
std::variant<Project, shaker::ProfileError> ReadProject(const QString& path, const BURSTPROFILE& current = {});
/// Of the tables only that of the mode is written.
[[nodiscard]] bool WriteProject(const QString& path, const Project& project);

}  // namespace qelora::shockburst
