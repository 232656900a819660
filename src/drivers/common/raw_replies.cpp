#include "drivers/common/raw_replies.h"

#include <algorithm>

#include "qxadc/card_records.h"

namespace qelora::drivers {

RawReplies::RawReplies(const qxadc::CardCommand& command) : command_(command.code) {
  left_ = command_ != qxadc::CommandCode::kFileData && command_ != qxadc::CommandCode::kFormatCard;
}

void RawReplies::Count(const qxadc::CardCommand& reply) {
  using enum qxadc::CommandCode;
  if (left_ == 0) return;
  --left_;
  if (is_end_known_) return;
  if (command_ == kListCard && reply.code == kListCard) {
    const int bytes = std::clamp<int>(reply.length, 0, qxadc::kMostDirectoryBytes);
    left_ = (bytes + qxadc::kPayloadBytes - 1) / qxadc::kPayloadBytes;
    is_end_known_ = true;
  } else if (command_ == kReadFile) {
    const bool is_block = reply.code == kFileDataReply;
    left_ = is_block || (reply.code == kReadFile && reply.status == 0);
    is_end_known_ = is_block && reply.length == 0;
  }
}

}  // namespace qelora::drivers
