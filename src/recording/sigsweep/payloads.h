#pragma once

// The blocks that the server sends. Files are packed piece by piece, so only the packed form is ever in memory.

#include <QFile>
#include <optional>
#include <stop_token>

#include "formats/signal_samples.h"
#include "recording/sigsweep/protocol.h"

namespace qelora::sigsweep {

Block PackBytes(QByteArrayView bytes);

/// Both give nothing after a failed read or a stop, and for a payload that no reply can hold.
std::optional<Block> PackFile(QFile& file, std::stop_token stop);
std::optional<Block> PackSamples(formats::SampleFile& samples, std::stop_token stop);

}  // namespace qelora::sigsweep
