#include "formats/late_replies.h"

#include <algorithm>

namespace qelora::formats {
namespace {

using namespace std::chrono_literals;

/// Checks in a row differ in their length, so that each is answered only by its own reply.
constexpr int kMostRegistersMore = 16;
/// A slave may be silent about registers that it lacks, and so about every check.
constexpr auto kLongestTrial = 10s;

/// False unless the check has read all that the transfer asks for.
bool TakeReply(const ModbusTransfer& check, ModbusTransfer& transfer) {
  const int offset = transfer.start_register - check.start_register;
  if (check.status != ModbusStatus::kGood || check.function != transfer.function || offset < 0 ||
      offset + transfer.register_count > check.register_count)
    return false;
  transfer.status = check.status;
  transfer.reply_node = check.reply_node;
  transfer.reply_function = check.reply_function;
  std::ranges::copy(std::span(check.data).subspan(offset), transfer.data.begin());
  transfer.data_length = 2 * transfer.register_count;
  return true;
}

}  // namespace

void LateReplies::Exchange(ModbusTransfer& transfer, ModbusTransfer check, const Send& send) {
  Slave& slave = slaves_[transfer.node];
  bool is_certain = false;
  if (slave.trial_end && (slave.answers_checks || clock_.Now() < slave.trial_end)) {
    check.is_check = true;
    check.register_count += slave.checks++ * length_step_ % kMostRegistersMore;
    send(check);
    if (!check.IsAnswered()) {
      transfer.status = ModbusStatus::kNoReply;
      return;
    }
    slave.answers_checks = true;
    is_certain = TakeReply(check, transfer);
  }
  if (!is_certain) {
    send(transfer);
    // A refusal may be that of an earlier check, since it has no length.
    is_certain = transfer.status == ModbusStatus::kGood || (transfer.IsException() && slave.checks <= 1);
  }
  if (is_certain) {
    slave.trial_end.reset();
    slave.checks = 0;
  } else {
    slave.trial_end = clock_.Now() + kLongestTrial;
  }
}

}  // namespace qelora::formats
