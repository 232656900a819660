#pragma once

#include <variant>

#include "generators/shockburst/profile.h"

/// A .qbz file; see docs/formats/shaker-files.md.
namespace qelora::shockburst {

/// The numbers that the file lacks stay as in `current`, and all have yet to be brought into their ranges.
std::variant<BURSTPROFILE, shaker::ProfileError> ReadProject(const QString& path, const BURSTPROFILE& current = {});
/// Of the tables only that of the mode is written.
[[nodiscard]] bool WriteProject(const QString& path, const BURSTPROFILE& profile);

}  // namespace qelora::shockburst
