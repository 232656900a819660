#pragma once

#include <deque>

#include "qxadc/card_records.h"

namespace qelora::qxadc {

/// Whether the reply holds bytes of a card's file. Another reply always follows such a one.
inline bool IsFileBlock(const CardCommand& reply) {
  return reply.code == CommandCode::kFileDataReply && reply.length != 0;
}

/// The most replies that are read ahead in one go.
inline constexpr int kMostRepliesInRun = 256;

/// `QxReceiveCommand` for as long as blocks of a file come, in one call to the host: the replies are appended, up to
/// and with the first that is no such block. It may stop sooner. A failure comes after the replies that were appended;
/// with success there is at least one.
int QxReceiveFileBlocks(int type, int dsp, std::deque<CardCommand>* replies);

}  // namespace qelora::qxadc
