#pragma once

#include <variant>
#include <vector>

#include "generators/Shock/profile.h"

namespace qelora::shock {

/// What a .shk file holds; see docs/formats/shaker-files.md.
struct Project {
  struct Channel {
    int id = 0;
    int role = 0;

    bool operator==(const Channel&) const = default;
  };

  SHOCKPROFILE profile = {};
  int control_id = 0;
  std::vector<Channel> channels = {};
  /// Of the profile's accelerations; empty for that of the control channel.
  QString unit = {};

  bool operator==(const Project&) const = default;
};

/// What the file lacks stays as in `current`. The numbers have yet to be brought into their ranges.
std::variant<Project, shaker::ProfileError> ReadProject(const QString& path, const SHOCKPROFILE& current = {});
[[nodiscard]] bool WriteProject(const QString& path, const Project& project);

}  // namespace qelora::shock
