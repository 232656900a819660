#pragma once

#include <variant>
#include <vector>

#include "generators/common/control/profile_file.h"
#include "generators/randshake/profile.h"

namespace qelora::randshake {

/// What an .rsx file holds; see docs/formats/shaker-files.md.
struct Project {
  struct Channel {
    int id;
    int role;

    bool operator==(const Channel&) const = default;
  };

  RandomProfile profile = {};
  std::vector<Channel> channels = {};
  int strategy = 0;
  double min_transfer_g_v = 0.01;
  double max_transfer_g_v = 1000;

  bool operator==(const Project&) const = default;
};

/// What the file does not give is as in `present`, but for the channels. A field that is no number reads as 0.
std::variant<Project, shaker::ProfileError> ReadProject(const QString& path, Project present = {});
[[nodiscard]] bool WriteProject(const QString& path, const Project& project);

}  // namespace qelora::randshake
