#pragma once

#include <string>
#include <string_view>

#include "server/shared/server_info.h"

namespace qelora::server {

/// Appends NMEA text, at most a ring's length of it.
void AppendGpsText(GpsTextS& ring, std::string_view text);

/// Takes up to `most` of the characters that nobody has taken yet.
std::string TakeGpsText(GpsTextS& ring, int most);

}  // namespace qelora::server
