#include "gateways/opcgate/ua/monitored_item.h"

#include <algorithm>
#include <cmath>

namespace qelora::ua {
namespace {

constexpr double kLongestIntervalMs = 3'600'000;
constexpr std::uint32_t kLongestQueue = 16;
constexpr std::uint32_t kDataChangeFilter = 724;
constexpr std::uint32_t kNoDeadband = 0;
/// In the status of the value beside which others were lost.
constexpr std::uint32_t kOverflowBits = 0x480;

}  // namespace

std::chrono::milliseconds ReviseInterval(double wanted_ms) {
  const double ticks = wanted_ms > 0 ? std::ceil(std::min(wanted_ms, kLongestIntervalMs) / kTick.count()) : 1;
  return kTick * std::max(static_cast<int>(ticks), 1);
}

Decoder& operator>>(Decoder& in, MonitoringParameters& parameters) {
  return in >> parameters.client_handle >> parameters.sampling_ms >> parameters.filter >> parameters.queue_size >>
         parameters.discards_oldest;
}

Status MonitoredItem::Configure(const MonitoringParameters& parameters, Timestamps timestamps,
                                std::chrono::milliseconds publishing) {
  Trigger trigger = Trigger::kStatusOrValue;
  if (parameters.filter.encoding != NodeId{}) {
    if (parameters.filter.encoding != NodeId::Standard(kDataChangeFilter)) {
      return Status::kBadMonitoredItemFilterUnsupported;
    }
    Decoder filter(parameters.filter.body);
    filter >> trigger;
    if (trigger < Trigger::kStatus || trigger > Trigger::kStatusValueOrTime) {
      return Status::kBadMonitoredItemFilterInvalid;
    }
    if (filter.Read<std::uint32_t>() != kNoDeadband) return Status::kBadMonitoredItemFilterUnsupported;
  }
  trigger_ = trigger;
  timestamps_ = timestamps;
  client_handle_ = parameters.client_handle;
  interval_ticks_ = (parameters.sampling_ms < 0 ? publishing : ReviseInterval(parameters.sampling_ms)) / kTick;
  ticks_left_ = std::min(ticks_left_, interval_ticks_);
  queue_size_ = std::clamp(parameters.queue_size, 1u, kLongestQueue);
  discards_oldest_ = parameters.discards_oldest;
  TrimQueue();
  return Status::kGood;
}

void MonitoredItem::WriteRevised(Encoder& out) const {
  out << static_cast<double>((kTick * interval_ticks_).count()) << queue_size_ << ExtensionObject{};
}

void MonitoredItem::SetMode(MonitoringMode mode) {
  mode_ = mode;
  if (mode != MonitoringMode::kDisabled) return;
  queue_.clear();
  last_.reset();
  ticks_left_ = 0;
}

void MonitoredItem::Tick(const AddressSpace& space, DateTime now) {
  if (mode_ == MonitoringMode::kDisabled || --ticks_left_ > 0) return;
  ticks_left_ = interval_ticks_;
  const DataValue value = ReadAttribute(space, space.Find(node_), watched_);
  if (!IsChange(value)) return;
  last_ = value;
  queue_.push_back(WithTimestamps(value, timestamps_, now));
  TrimQueue();
}

void MonitoredItem::WriteNotification(Encoder& out) {
  out << client_handle_ << queue_.front();
  queue_.erase(queue_.begin());
}

bool MonitoredItem::IsChange(const DataValue& value) const {
  return !last_ || value.status != last_->status || (trigger_ != Trigger::kStatus && value.value != last_->value) ||
         (trigger_ == Trigger::kStatusValueOrTime && value.source_time != last_->source_time);
}

void MonitoredItem::TrimQueue() {
  while (queue_.size() > queue_size_) {
    queue_.erase(discards_oldest_ ? queue_.begin() : queue_.end() - 2);
    if (queue_size_ == 1) continue;
    Status& status = (discards_oldest_ ? queue_.front() : queue_.back()).status;
    status = Status{static_cast<std::uint32_t>(status) | kOverflowBits};
  }
}

}  // namespace qelora::ua
