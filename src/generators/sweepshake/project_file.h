#pragma once

#include <optional>
#include <variant>
#include <vector>

#include "generators/common/control/profile_file.h"
#include "generators/sweepshake/profile.h"

namespace qelora::sweepshake {

/// What a .kwp file holds; see docs/formats/shaker-files.md. What a file lacks is empty.
struct Project {
  struct Channel {
    int id;
    int role;
    int method;

    bool operator==(const Channel&) const = default;
  };

  Bands bands = {};
  std::vector<Channel> channels = {};
  std::optional<int> strategy = {};
  std::optional<int> passes = {};
  std::optional<Direction> direction = {};
  std::optional<std::pair<double, double>> transfer_bounds = {};  ///< Lower and upper, in g/V.

  bool operator==(const Project&) const = default;
};

/// A malformed band makes the file unreadable.
std::variant<Project, shaker::ProfileError> ReadProject(const QString& path);
[[nodiscard]] bool WriteProject(const QString& path, const Project& project);

}  // namespace qelora::sweepshake
