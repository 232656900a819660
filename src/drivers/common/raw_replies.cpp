#include "drivers/common/raw_replies.h"

#include <algorithm>

#include "qxadc/card_records.h"

namespace qelora::drivers {

RawReplies::RawReplies(const qxadc::CardCommand& command)
    : command_(command.code),
      are_several_(command_ == qxadc::CommandCode::kListCard || command_ == qxadc::CommandCode::kReadFile) {
  left_ = command_ != qxadc::CommandCode::kFileData && command_ != qxadc::CommandCode::kFormatCard;
}

void RawReplies::Count(const qxadc::CardCommand& reply) {
  using enum qxadc::CommandCode;
  if (left_ == 0) return;
  --left_;
  if (command_ == kListCard && reply.code == kListCard) {
    const int bytes = std::clamp<int>(reply.length, 0, qxadc::kMostDirectoryBytes);
    left_ = (bytes + qxadc::kPayloadBytes - 1) / qxadc::kPayloadBytes;
    command_ = kPoll;  // The further ones are counted only.
  } else if (command_ == kReadFile && !is_last_block_past_) {
    const bool is_block = reply.code == kFileDataReply;
    left_ = is_block || (reply.code == kReadFile && reply.status == 0);
    is_last_block_past_ = is_block && reply.length == 0;
  }
}

}  // namespace qelora::drivers
