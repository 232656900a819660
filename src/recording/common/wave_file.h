#pragma once

// WAVE files of plain samples, as voice notes are.

#include <QByteArray>
#include <cstdint>
#include <optional>
#include <vector>

#include "platform/sound/sound.h"

namespace qelora::recording {

/// The 44 bytes that precede `data_bytes` of 16-bit samples.
QByteArray WaveHeader(platform::SoundFormat format, std::uint32_t data_bytes);

struct Wave {
  platform::SoundFormat format;
  std::vector<std::int16_t> samples;
};

/// Takes 8-bit and 16-bit samples, and of a file that was cut short what is there. Empty for anything else.
std::optional<Wave> ParseWave(QByteArrayView bytes);

}  // namespace qelora::recording
