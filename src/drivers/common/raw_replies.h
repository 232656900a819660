#pragma once

#include "qxadc/card_command.h"

namespace qelora::drivers {

/// Counts the replies that a caller's raw command has still to get: most have one, a card's directory and its files
/// many.
class RawReplies {
 public:
  /// Of a caller that has sent nothing, or given up.
  RawReplies() = default;
  explicit RawReplies(const qxadc::CardCommand& command);

  /// Another command to the module would end them.
  bool AreSeveral() const { return are_several_; }
  bool AreComplete() const { return left_ == 0; }
  void Count(const qxadc::CardCommand& reply);

 private:
  qxadc::CommandCode command_{};
  int left_ = 0;
  bool are_several_ = false;
  bool is_last_block_past_ = false;
};

}  // namespace qelora::drivers
