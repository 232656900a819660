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
  bool AreSeveral() const { return AreOfFile() || command_ == qxadc::CommandCode::kListCard; }
  /// Which may take minutes.
  bool AreOfFile() const { return command_ == qxadc::CommandCode::kReadFile; }
  bool AreComplete() const { return left_ == 0; }
  void Count(const qxadc::CardCommand& reply);

 private:
  qxadc::CommandCode command_{};
  int left_ = 0;
  bool is_end_known_ = false;
};

}  // namespace qelora::drivers
