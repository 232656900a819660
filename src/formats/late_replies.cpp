#include "formats/late_replies.h"

#include <algorithm>
#include <ranges>

namespace qelora::formats {
namespace {

using namespace std::chrono_literals;

/// Checks in a row differ in their length, so that each is answered only by its own reply.
constexpr int kMostRegistersMore = 16;
constexpr int kBitsForARegister = 8;
/// A slave may be silent about registers that it lacks, and so about every check.
constexpr auto kLongestTrial = 10s;
/// So many in vain show that it ignores them.
constexpr int kVainChecks = 3;
/// Of those that do, no more replies are allowed for.
constexpr int kMostLate = 8;
/// Of one that has just answered.
constexpr auto kShortTrial = 100ms;

/// A reply may come twice so much later.
constexpr auto kLatestCopy = 1s;
constexpr auto kDistrust = 60s;
/// Where registers are alike, or the slave ignores checks.
constexpr auto kPauseAfterVainDoubt = 20s;

/// False unless the check has read all that the transfer asks for.
bool TakeReply(const ModbusTransfer& check, ModbusTransfer& transfer) {
  const int offset = transfer.start_register - check.start_register;
  if (check.status != ModbusStatus::kGood || check.function != transfer.function || offset < 0 ||
      offset + transfer.register_count > check.register_count || (offset > 0 && ReadsBits(check.function)))
    return false;
  transfer.status = check.status;
  transfer.reply_node = check.reply_node;
  transfer.reply_function = check.reply_function;
  std::ranges::copy(std::span(check.data).subspan(offset), transfer.data.begin());
  transfer.data_length = ReadsBits(transfer.function) ? (transfer.register_count + 7) / 8 : 2 * transfer.register_count;
  return true;
}

}  // namespace

void LateReplies::Registers::Add(const ModbusTransfer& read) {
  begin = begin == end ? read.start_register : std::min(begin, read.start_register);
  end = std::max(end, read.start_register + read.register_count);
}

void LateReplies::Registers::Narrow(ModbusTransfer& check, int shortest, bool owes_reply) const {
  if (begin == end) return;
  const int most = end - begin;
  if (check.register_count > most) {
    // Those that read them all may pass for each other, which is harmless unless one has been left unanswered.
    const int fewer = owes_reply && most > shortest ? check.register_count % (most - shortest + 1) : 0;
    check.register_count = most - fewer;
  }
  check.start_register = std::clamp(check.start_register, begin, end - check.register_count);
}

void LateReplies::Exchange(ModbusTransfer& transfer, const ModbusTransfer& check, const Send& send) {
  ExchangeSurely(slaves_[transfer.node], transfer, check, send);
}

void LateReplies::Read(ModbusTransfer& transfer, const ModbusTransfer& check, const Send& send) {
  Slave& slave = slaves_[transfer.node];
  const auto send_and_watch = [&](ModbusTransfer& each) {
    send(each);
    if (each.is_check) ++slave.unsure_checks;
    if (each.follows_others) slave.distrusted_until = clock_.Now() + kDistrust;
    if (each.status == ModbusStatus::kGood && !ReadsBits(each.function)) slave.known[each.function].Add(each);
  };
  const ModbusTransfer request = transfer;
  if (slave.ignores_checks) {
    if (Repeat(slave, transfer, send_and_watch)) slave.late = 0;
    if (!Note(slave, transfer) || clock_.Now() < slave.next_doubt) return;
    const QByteArray doubted = transfer.Data().toByteArray();
    transfer = request;
    ++slave.late;  // It may be a copy, and its own is still to come.
    Repeat(slave, transfer, send_and_watch);
    Note(slave, transfer);
    if (transfer.Data() != doubted) return;
    --slave.late;
    slave.next_doubt = clock_.Now() + kPauseAfterVainDoubt;
    return;
  }
  // Where late replies came meanwhile, the slave is slow: then each that is missing has its own trial.
  const bool has_ignored_checks = !slave.answers_checks && slave.checks >= kVainChecks &&
                                  slave.trial_end <= clock_.Now() && slave.distrusted_until <= clock_.Now() &&
                                  !slave.replies.empty();
  const bool is_certain = ExchangeSurely(slave, transfer, check, send_and_watch);
  if (has_ignored_checks && !slave.answers_checks) {
    slave.ignores_checks = true;
    slave.late = transfer.IsAnswered() ? 0 : 1;
  }
  if (!Note(slave, transfer) || is_certain || clock_.Now() < slave.next_doubt) return;

  const QByteArray doubted = transfer.Data().toByteArray();
  transfer = request;
  slave.trial_end = clock_.Now() + kShortTrial;
  ExchangeSurely(slave, transfer, check, send_and_watch);
  Note(slave, transfer);
  const bool is_vain = transfer.status != ModbusStatus::kGood || transfer.Data() == doubted;
  if (is_vain) slave.next_doubt = clock_.Now() + kPauseAfterVainDoubt;
}

bool LateReplies::ExchangeSurely(Slave& slave, ModbusTransfer& transfer, ModbusTransfer check, const Send& send) {
  const bool is_distrusted = clock_.Now() < slave.distrusted_until;
  if ((slave.trial_end || is_distrusted) && (slave.answers_checks || clock_.Now() < slave.trial_end)) {
    const int registers_more = slave.checks++ * length_step_ % kMostRegistersMore;
    const int shortest = check.register_count;
    check.is_check = true;
    check.register_count += registers_more * (ReadsBits(check.function) ? kBitsForARegister : 1);
    const std::pair place(check.function, check.start_register);
    if (slave.narrow_checks.contains(place)) slave.known[check.function].Narrow(check, shortest, slave.owes_reply);
    send(check);
    slave.owes_reply = !check.IsAnswered();
    if (check.status != ModbusStatus::kGood && slave.narrow_checks.erase(place) == 0) slave.narrow_checks.insert(place);
    if (slave.owes_reply) {
      transfer.status = ModbusStatus::kNoReply;
      return false;
    }
    slave.answers_checks = true;
    if (slave.unsure_checks <= kMostRegistersMore && TakeReply(check, transfer)) {
      NoteCertainAnswer(slave);
      return true;
    }
  }
  send(transfer);
  slave.owes_reply = !transfer.IsAnswered();
  // A refusal may be that of an earlier check, since it has no length.
  if (transfer.status == ModbusStatus::kGood || (transfer.IsException() && slave.checks <= 1)) {
    NoteCertainAnswer(slave);
  } else {
    slave.trial_end = clock_.Now() + kLongestTrial;
  }
  return false;
}

bool LateReplies::Repeat(Slave& slave, ModbusTransfer& transfer, const Send& send) const {
  const ModbusTransfer request = transfer;
  const auto is_own = [&](const Reply& each) {
    return each.function == request.function && each.start_register == request.start_register;
  };
  QByteArray first;
  for (int replies = 0; replies <= slave.late; ++replies) {
    transfer = request;
    send(transfer);
    if (!transfer.IsAnswered()) {
      // It may lack a register for which it has never answered.
      const bool is_lost = std::ranges::any_of(slave.replies, is_own);
      if (slave.late++ == 0 || (!is_lost && slave.late <= kMostLate)) return false;
      // The second in a short time: the slave may be gone, or slow.
      slave.ignores_checks = false;
      slave.late = 0;
      slave.trial_end = clock_.Now() + kLongestTrial;
      return false;
    }
    if (replies == 0) first = transfer.Data().toByteArray();
  }
  const auto is_like_first = [&](const Reply& each) { return !is_own(each) && each.data == first; };
  return transfer.status == ModbusStatus::kGood && transfer.Data() == first &&
         std::ranges::none_of(slave.replies, is_like_first);
}

void LateReplies::NoteCertainAnswer(Slave& slave) const {
  slave.trial_end.reset();
  slave.unsure_checks = 0;
  if (clock_.Now() >= slave.distrusted_until) slave.checks = 0;
}

bool LateReplies::Note(Slave& slave, const ModbusTransfer& transfer) const {
  if (transfer.status != ModbusStatus::kGood) return false;
  const Reply reply{transfer.function, transfer.start_register, transfer.Data().toByteArray(), clock_.Now()};
  const auto is_to_same_read = [&](const Reply& each) { return each.IsToSameRead(reply); };
  const auto is_recent = [&](const Reply& each) { return reply.time - each.time < kLatestCopy; };
  const auto last = std::ranges::find_if(slave.replies | std::views::reverse, is_to_same_read);
  const bool is_new = last == slave.replies.rend() || last->data != reply.data;
  const bool is_like_another = std::ranges::any_of(slave.replies, [&](const Reply& each) {
    return !is_to_same_read(each) && is_recent(each) && each.function == reply.function && each.data == reply.data;
  });
  std::erase_if(slave.replies, [&](const Reply& each) { return is_to_same_read(each) && !is_recent(each); });
  slave.replies.push_back(reply);
  return is_new && is_like_another;
}

}  // namespace qelora::formats
