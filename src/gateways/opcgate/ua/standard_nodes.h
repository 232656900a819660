#pragma once

#include <cstdint>

/// The numbers of the standard's nodes that the server's code names.
namespace qelora::ua::id {

inline constexpr std::uint32_t kOrganizes = 35;
inline constexpr std::uint32_t kHasTypeDefinition = 40;
inline constexpr std::uint32_t kFolderType = 61;
inline constexpr std::uint32_t kBaseDataVariableType = 63;
inline constexpr std::uint32_t kObjects = 85;
inline constexpr std::uint32_t kReferences = 31;

}  // namespace qelora::ua::id
