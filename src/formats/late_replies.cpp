#include "formats/late_replies.h"

namespace qelora::formats {
namespace {

/// Checks in a row differ in their length, so that each is answered only by its own reply.
constexpr int kCheckLengths = 8;
constexpr int kRegistersBetweenLengths = 2;
constexpr int kBitsBetweenLengths = 16;
/// A slave may be silent about registers that it lacks, and so about every check.
constexpr std::chrono::seconds kLongestTrial{10};

}  // namespace

void LateReplies::Exchange(ModbusTransfer& transfer, ModbusTransfer check,
                           const std::function<void(ModbusTransfer&)>& exchange) {
  Slave& slave = slaves_[transfer.node];
  if (slave.asked_in_vain && (slave.answers_checks || clock_.Now() - *slave.asked_in_vain < kLongestTrial)) {
    check.is_check = true;
    check.register_count +=
        slave.checks++ % kCheckLengths * (ReadsBits(check.function) ? kBitsBetweenLengths : kRegistersBetweenLengths);
    exchange(check);
    if (!check.IsAnswered()) {
      transfer.status = ModbusStatus::kNoReply;
      return;
    }
    slave.answers_checks = true;
  }
  exchange(transfer);
  // A refusal may be that of an earlier check, since it has no length.
  if (transfer.status == ModbusStatus::kGood || (transfer.IsException() && slave.checks <= 1)) {
    slave.asked_in_vain.reset();
    slave.checks = 0;
  } else {
    slave.asked_in_vain = clock_.Now();
  }
}

}  // namespace qelora::formats
