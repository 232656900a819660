#pragma once

#include <ctime>
#include <string>

#include "simulator/time_keys.h"

namespace qelora::simulator {

/// What a receiver sends at one of its seconds (since 1970): GGA, GSV, GSA, RMC and VTG of NMEA 0183.
std::string GpsSentences(const GpsSpec& resting, std::time_t second);

int SatellitesInUse(const GpsSpec& receiver);

}  // namespace qelora::simulator
