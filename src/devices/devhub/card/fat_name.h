#pragma once

#include <QString>
#include <array>
#include <cstdint>

namespace qelora::devhub::card {

/// Eight characters and three of an extension, padded with blanks, in upper case and code page 437.
using ShortName = std::array<char, 11>;

/// A file's name, and how a directory holds it.
struct FatName {
  /// Drops the blanks and dots at its end. Throws `FatResult::kInvalidName`.
  explicit FatName(const QString& text);

  /// The short name with "~" and a number, for attempt 1 and up.
  ShortName Numbered(int attempt) const;

  QString long_name;
  ShortName short_name;
  bool is_lossy = false;  ///< The short name says less than the long one, and must be numbered.
  bool needs_long_entries = false;
  std::uint8_t case_flags = 0;  ///< Which parts of a name without long entries are in lower case.
};

/// By which long entries name their short one.
std::uint8_t ShortNameChecksum(const ShortName& name);

}  // namespace qelora::devhub::card
