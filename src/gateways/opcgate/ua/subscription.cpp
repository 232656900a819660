#include "gateways/opcgate/ua/subscription.h"

#include <algorithm>

#include "gateways/opcgate/ua/message.h"

namespace qelora::ua {
namespace {

constexpr std::chrono::milliseconds kLongestKeepAlive = std::chrono::hours(1);
constexpr std::uint32_t kDataChangeNotification = 811;
constexpr qsizetype kMostNotificationBytes = 1 << 19;
/// For the head of a message and for its last notification.
constexpr qsizetype kSpareBytes = kMostValueBytes + 2048;
constexpr qsizetype kMostRetainedBytes = 1 << 20;
constexpr std::size_t kMostRetainedMessages = 64;

struct ItemToCreate {
  ReadValueId watched;
  MonitoringMode mode = {};
  MonitoringParameters parameters;
};

Decoder& operator>>(Decoder& in, ItemToCreate& item) {
  return in >> item.watched >> item.mode >> item.parameters;
}

struct ItemToModify {
  std::uint32_t id = 0;
  MonitoringParameters parameters;
};

Decoder& operator>>(Decoder& in, ItemToModify& item) {
  return in >> item.id >> item.parameters;
}

/// A tag that is bad at the moment can be watched; what does not exist cannot.
Status CheckWatched(const AddressSpace& space, const ReadValueId& watched) {
  const DataValue value = ReadAttribute(space, watched);
  return value.value.type() == Type::kNull ? value.status : Status::kGood;
}

}  // namespace

void Subscription::Configure(Decoder& in, Encoder& out) {
  double interval_ms = 0;
  std::uint32_t lifetime = 0, keep_alive = 0;
  in >> interval_ms >> lifetime >> keep_alive >> most_notifications_;
  interval_ = ReviseInterval(interval_ms);
  const auto most_intervals = static_cast<std::uint32_t>(kLongestKeepAlive / interval_);
  keep_alive_count_ = std::clamp(keep_alive, 1u, most_intervals);
  lifetime_count_ = std::clamp(lifetime, 3 * keep_alive_count_, 3 * most_intervals);
  intervals_to_keep_alive_ = std::min(intervals_to_keep_alive_, keep_alive_count_);
  out << static_cast<double>(interval_.count()) << lifetime_count_ << keep_alive_count_;
}

void Subscription::CreateItems(const AddressSpace& space, int room, Decoder& in, Encoder& out) {
  const Timestamps timestamps = ReadTimestamps(in);
  AnswerEach(in.Operations<ItemToCreate>(), out, [&](const ItemToCreate& wanted) {
    MonitoredItem item(wanted.watched);
    Status status = IsValid(wanted.mode) ? CheckWatched(space, wanted.watched) : Status::kBadMonitoringModeInvalid;
    if (!IsBad(status)) status = item.Configure(wanted.parameters, timestamps, interval_);
    if (!IsBad(status) && room-- <= 0) status = Status::kBadTooManyMonitoredItems;
    item.WriteRevised(out << status << (IsBad(status) ? 0 : ++last_item_id_));
    if (IsBad(status)) return;
    item.SetMode(wanted.mode);
    items_.emplace(last_item_id_, std::move(item));
  });
}

void Subscription::ModifyItems(Decoder& in, Encoder& out) {
  const Timestamps timestamps = ReadTimestamps(in);
  AnswerEach(in.Operations<ItemToModify>(), out, [&](const ItemToModify& wanted) {
    const auto found = items_.find(wanted.id);
    if (found == items_.end()) return MonitoredItem({}).WriteRevised(out << Status::kBadMonitoredItemIdInvalid);
    out << found->second.Configure(wanted.parameters, timestamps, interval_);
    found->second.WriteRevised(out);
  });
}

void Subscription::SetMonitoringMode(Decoder& in, Encoder& out) {
  const auto mode = in.Read<MonitoringMode>();
  if (!IsValid(mode)) throw ServiceFault{Status::kBadMonitoringModeInvalid};
  AnswerEach(in.Operations<std::uint32_t>(), out, [&](std::uint32_t id) {
    const auto found = items_.find(id);
    if (found != items_.end()) found->second.SetMode(mode);
    out << (found != items_.end() ? Status::kGood : Status::kBadMonitoredItemIdInvalid);
  });
}

void Subscription::DeleteItems(Decoder& in, Encoder& out) {
  AnswerEach(in.Operations<std::uint32_t>(), out,
             [&](std::uint32_t id) { out << (items_.erase(id) ? Status::kGood : Status::kBadMonitoredItemIdInvalid); });
}

void Subscription::Republish(Decoder& in, Encoder& out) const {
  const auto found = unacknowledged_.find(in.Read<std::uint32_t>());
  if (found == unacknowledged_.end()) throw ServiceFault{Status::kBadMessageNotAvailable};
  out.Raw(found->second);
}

Status Subscription::Acknowledge(std::uint32_t sequence_number) {
  return unacknowledged_.erase(sequence_number) ? Status::kGood : Status::kBadSequenceNumberUnknown;
}

void Subscription::Tick(const AddressSpace& space, DateTime now) {
  for (auto& [id, item] : items_) item.Tick(space, now);
  if (ticks_late_) ++*ticks_late_;
  if (++ticks_in_interval_ < interval_ / kTick) return;
  ticks_in_interval_ = 0;
  ++unwanted_intervals_;
  if (!ticks_late_ && (--intervals_to_keep_alive_ == 0 || HasNotifications())) ticks_late_ = 0;
}

void Subscription::Publish(DateTime now, qsizetype most_bytes, Encoder& out) {
  // A keep-alive shows the number of the next message without using it up.
  Encoder message;
  message << next_sequence_number_ << now;
  if (HasNotifications()) {
    message.Count(1) << TakeNotifications(std::min(most_bytes - kSpareBytes, kMostNotificationBytes));
    Retain(message.bytes());
  } else {
    message << kEmpty;
  }
  const bool has_more = HasNotifications();
  ticks_late_ = has_more ? std::optional(0) : std::nullopt;
  intervals_to_keep_alive_ = keep_alive_count_;

  out.Count(unacknowledged_.size());
  for (const auto& [number, bytes] : unacknowledged_) out << number;
  (out << has_more).Raw(message.bytes());
}

bool Subscription::HasNotifications() const {
  return is_publishing_ && std::ranges::any_of(items_, [](const auto& item) { return item.second.HasNotification(); });
}

ExtensionObject Subscription::TakeNotifications(qsizetype most_bytes) {
  Encoder notifications;
  std::uint32_t count = 0;
  const auto is_full = [&] {
    return count > 0 && (count == most_notifications_ || notifications.bytes().size() >= most_bytes);
  };
  auto item = items_.lower_bound(next_item_id_);
  for (std::size_t left = items_.size(); left > 0 && !is_full(); --left, ++item) {
    if (item == items_.end()) item = items_.begin();
    for (; item->second.HasNotification() && !is_full(); ++count) item->second.WriteNotification(notifications);
    next_item_id_ = item->first + 1;
  }
  return {NodeId::Standard(kDataChangeNotification),
          (Encoder().Count(count).Raw(notifications.bytes()) << kEmpty).bytes()};
}

void Subscription::Retain(const QByteArray& message) {
  qsizetype bytes = message.size();
  for (const auto& [number, older] : unacknowledged_) bytes += older.size();
  while (!unacknowledged_.empty() && (bytes > kMostRetainedBytes || unacknowledged_.size() >= kMostRetainedMessages)) {
    bytes -= unacknowledged_.extract(unacknowledged_.begin()).mapped().size();
  }
  unacknowledged_[next_sequence_number_] = message;
  if (++next_sequence_number_ == 0) next_sequence_number_ = 1;
}

}  // namespace qelora::ua
