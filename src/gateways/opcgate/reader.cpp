#include "gateways/opcgate/reader.h"

#include <algorithm>

#include "formats/crc16.h"

namespace qelora::opcgate {
namespace {

using namespace std::chrono_literals;
using formats::ModbusStatus;
using formats::ModbusTransfer;

constexpr Reader::Duration kLeastPatience = 500ms;
constexpr Reader::Duration kMostPatience = 5s;
/// Then the slave may be gone.
constexpr Reader::Duration kShownSilence = 2500ms;
constexpr Reader::Duration kLeastSilence = 1s;
constexpr Reader::Duration kLeastRest = 100ms;
/// So soon after a test even a late reply does no harm: by the next one nothing is awaited any more.
constexpr Reader::Duration kQuickReply = 300ms;
/// For how long a slow reply shows how slow the slave may be.
constexpr auto kMemory = 1min;
constexpr int kRequestsToIgnore = 3;
constexpr auto kPauseWhenIgnored = 10s;
/// More that nobody has asked for are another master's.
constexpr int kMostLateReplies = 10;

/// Slave, function, byte count and CRC. So long is also a refusal.
constexpr int kReplyFrameBytes = 5;
constexpr int kMostReplyBytes = 256;

bool HoldsReply(QByteArrayView heard, int slave) {
  for (; heard.size() >= kReplyFrameBytes; heard = heard.sliced(1)) {
    const bool is_refusal = (heard[1] & 0x80) != 0;
    const int size = kReplyFrameBytes + (is_refusal ? 0 : static_cast<std::uint8_t>(heard[2]));
    // A frame that ends in its own CRC has the CRC 0.
    if (heard[0] == static_cast<char>(slave) && size <= heard.size() && formats::Crc16Modbus(heard.first(size)) == 0)
      return true;
  }
  return false;
}

}  // namespace

void Reader::Read(ModbusTransfer& transfer) {
  IgnoredRequest& ignored = ignored_[{transfer.function, transfer.start_register}];
  if (ignored.times >= kRequestsToIgnore && clock_.Now() < ignored.next) return;
  if (IsInStep(transfer) && Exchange(transfer)) {
    answered_ = clock_.Now();
    unanswered_ = 0;
    tests_ = 0;
    slowest_in_pass_ = std::max(slowest_in_pass_, answered_ - asked_);
    // A slave that has this one again may have the others, too.
    if (std::exchange(ignored, {}).times >= kRequestsToIgnore) ignored_.clear();
    return;
  }
  transfer.status = ModbusStatus::kNoReply;
  is_disturbed_ = true;
  ++unanswered_;
  const Time now = clock_.Now();
  if (answered_ > std::exchange(ignored.last, now)) ++ignored.times;
  // Only one of them holds up the others at a time.
  if (ignored.times >= kRequestsToIgnore) ignored.next = next_retry_ = std::max(next_retry_, now) + kPauseWhenIgnored;
}

void Reader::Rest() {
  const Duration slowest = std::exchange(slowest_in_pass_, {});
  is_disturbed_ |= HearsReply(std::max(kLeastRest, slowest * 3 / 2));
}

bool Reader::Exchange(ModbusTransfer& transfer) {
  slave_ = transfer.node;
  transfer.is_check = true;
  char request[16];
  const int size = formats::BuildModbusRequest(transfer, request, formats::ModbusForm::kRtu);
  line_.Hear(0ms);
  asked_ = clock_.Now();
  line_.Send({request, size});
  const Duration patience = unanswered_ >= kRequestsToLoseSlave
                                ? kMostPatience
                                : std::clamp(3 * SlowestReply(), kLeastPatience, kMostPatience);
  const auto holds_reply = [&](QByteArrayView heard) {
    // The parser lets through what only the smart sensors may send.
    return ParseRtuReply(heard, formats::RtuCarrier::kSerial, transfer) &&
           (transfer.IsException() || transfer.reply_function == static_cast<int>(transfer.function));
  };
  if (Hear(std::min(patience, kShownSilence), holds_reply)) return true;
  if (patience <= kShownSilence) return false;
  line_.ShowSilence();
  return Hear(patience - kShownSilence, holds_reply);
}

bool Reader::IsInStep(ModbusTransfer test) {
  if (!is_disturbed_) return true;
  const Duration usual = std::max(SlowestReply(), kQuickReply);
  // Else a slave that has become slow, and ignores requests while it is busy, would be asked too early for ever.
  if (!AwaitSilence(tests_ < kRequestsToLoseSlave ? kLeastSilence : kMostPatience) || !Exchange(test)) return false;
  unanswered_ = 0;
  // After a late reply the test's own is still to come.
  const bool is_late = clock_.Now() - asked_ > usual;
  const bool is_silent = is_late && !HearsReply(kMostPatience);
  // Else a slave that needs more rest after a reply would never hear the request after the test.
  is_disturbed_ = !is_silent && !AwaitSilence(tests_ > 0 ? kLeastSilence : kLeastRest);
  ++tests_;
  return !is_disturbed_;
}

bool Reader::AwaitSilence(Duration least) {
  for (int replies = 0; replies < kMostLateReplies; ++replies) {
    if (!HearsReply(std::clamp(SlowestReply() * 3 / 2, least, kMostPatience))) return true;
  }
  return false;
}

bool Reader::HearsReply(Duration patience) {
  return Hear(patience, [this](QByteArrayView heard) { return HoldsReply(heard, slave_); });
}

template <typename HoldsReply>
bool Reader::Hear(Duration patience, HoldsReply holds_reply) {
  const Time end = clock_.Now() + patience;
  for (QByteArray heard;;) {
    const Duration rest = std::max<Duration>(end - clock_.Now(), 0ms);
    const QByteArray piece = line_.Hear(rest);
    heard = (heard + piece).right(kMostReplyBytes);
    if (holds_reply(heard)) break;
    if (piece.isEmpty() || rest == 0ms) return false;
  }
  const Time now = clock_.Now();
  const Reply reply{now, std::min(now - asked_, kMostPatience)};
  std::erase_if(slowest_replies_,
                [&](const Reply& each) { return each.delay <= reply.delay || each.time < now - kMemory; });
  slowest_replies_.push_back(reply);
  return true;
}

Reader::Duration Reader::SlowestReply() const {
  return slowest_replies_.empty() ? Duration() : slowest_replies_.front().delay;
}

}  // namespace qelora::opcgate
