#pragma once

#include <QString>

#include "formats/board_frame.h"

namespace qelora::simulator {

/// Reads or writes the sectors that a frame names in an image file, and turns the frame into the answer. False for any
/// other command, for sectors beyond the file's end, and when the file fails.
bool AnswerFromCardImage(const QString& path, formats::BoardFrame& frame);

}  // namespace qelora::simulator
