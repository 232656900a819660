#pragma once

#include "gateways/opcgate/ua/attributes.h"

namespace qelora::ua {

/// How often items and subscriptions are looked at; their intervals are multiples of it.
inline constexpr std::chrono::milliseconds kTick{50};

/// The interval that a wish in milliseconds comes to.
std::chrono::milliseconds ReviseInterval(double wanted_ms);

enum class MonitoringMode : std::int32_t { kDisabled, kSampling, kReporting };

constexpr bool IsValid(MonitoringMode mode) {
  return mode >= MonitoringMode::kDisabled && mode <= MonitoringMode::kReporting;
}

struct MonitoringParameters {
  std::uint32_t client_handle = 0;
  double sampling_ms = 0;  ///< Negative for the subscription's interval.
  ExtensionObject filter;
  std::uint32_t queue_size = 0;
  bool discards_oldest = true;
};

Decoder& operator>>(Decoder& in, MonitoringParameters& parameters);

/// Samples one attribute and queues its changes.
class MonitoredItem {
 public:
  explicit MonitoredItem(ReadValueId watched) : watched_(std::move(watched)) {}

  /// A bad status changes nothing.
  Status Configure(const MonitoringParameters& parameters, Timestamps timestamps, std::chrono::milliseconds publishing);
  /// The sampling interval, the queue's size and the filter's result, as the responses carry them.
  void WriteRevised(Encoder& out) const;
  void SetMode(MonitoringMode mode);

  void Tick(const AddressSpace& space, DateTime now);

  bool HasNotification() const { return mode_ == MonitoringMode::kReporting && !queue_.empty(); }
  /// The oldest, which leaves the queue.
  void WriteNotification(Encoder& out);

 private:
  enum class Trigger : std::int32_t { kStatus, kStatusOrValue, kStatusValueOrTime };

  bool IsChange(const DataValue& value) const;
  void TrimQueue();

  ReadValueId watched_;
  NodeHandle node_{watched_.node};
  MonitoringMode mode_ = MonitoringMode::kDisabled;
  Timestamps timestamps_ = Timestamps::kBoth;
  Trigger trigger_ = Trigger::kStatusOrValue;
  std::uint32_t client_handle_ = 0;
  std::uint32_t queue_size_ = 1;
  bool discards_oldest_ = true;
  int interval_ticks_ = 1;
  int ticks_left_ = 0;
  std::optional<DataValue> last_;
  std::vector<DataValue> queue_;
};

}  // namespace qelora::ua
