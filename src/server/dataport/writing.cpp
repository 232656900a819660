#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <optional>

#include "dsp/statistics.h"
#include "platform/waiting.h"
#include "qxadc/qxadc.h"
#include "server/dataport/dac_frames.h"
#include "server/dataport/dac_requests.h"
#include "server/dataport/parts.h"
#include "server/dataport/published_records.h"
#include "server/dataport/ring_io.h"
#include "server/shared/clients.h"

namespace qelora::dataport {

using namespace std::chrono_literals;

namespace {

constexpr float kSkipped = std::numeric_limits<float>::quiet_NaN();
constexpr auto kHandOverTimeout = 200ms;
constexpr auto kDacModulePollStep = 20ms;
constexpr std::size_t kLongestPublishedBlock = server::kRingSizes[0] / 2;

/// How PutData and PutDataNet differ.
struct WriteRules {
  bool shares_dac_channel;
  std::chrono::milliseconds wait_for_dac_module;
  bool marks_gaps;
  bool undoes_attenuation;
  int no_such_channel;
  int not_listed;
  int bad_rate;
  int block_too_long;
};
constexpr WriteRules kPlainWrite{.shares_dac_channel = true,
                                 .wait_for_dac_module = 820ms,
                                 .marks_gaps = true,
                                 .undoes_attenuation = false,
                                 .no_such_channel = WriteCode::kNoSuchChannel,
                                 .not_listed = WriteCode::kNotListed,
                                 .bad_rate = WriteCode::kBadRate,
                                 .block_too_long = WriteCode::kBlockTooLong};
constexpr WriteRules kNetWrite{.shares_dac_channel = false,
                               .wait_for_dac_module = 0ms,
                               .marks_gaps = false,
                               .undoes_attenuation = true,
                               .no_such_channel = WriteCode::kNetNoSuchChannel,
                               .not_listed = WriteCode::kNetNoSuchChannel,
                               .bad_rate = WriteCode::kNetBadRate,
                               .block_too_long = WriteCode::kNetBlockTooLong};

/// By which time a block is made: that since one time zero, or a record's.
struct TimeFrame {
  static TimeFrame Now(const Connection& connection) {
    return {connection.state().ledger().time_zeros, server::InFileMode(connection.info())};
  }
  bool operator==(const TimeFrame&) const = default;

  std::uint32_t time_zeros;
  bool is_records;
};

/// Of a thread that has called `FollowTimeZeros`.
thread_local std::optional<TimeFrame> followed_time;

struct Block {
  int channel;
  double end_time_s;
  std::span<const float> samples;
};

/// Stores the samples that end at count `end`, and hands them to the server as PhysChanS describes.
void StorePublished(server::PhysChanS& descriptor, std::span<float> ring, std::int64_t end,
                    std::span<const float> samples, bool marks_gaps) {
  if (end <= 0) return;
  samples = samples.last(std::min<std::size_t>(samples.size(), end));
  const std::int64_t first = end - std::ssize(samples);
  const std::int64_t previous_end = descriptor.VirtWriteEnd;
  const bool is_pending = descriptor.AddedCount != 0;
  if (marks_gaps && !is_pending && end < previous_end) {
    // Left in the ring, the samples that are abandoned would be read as those of the lap before.
    descriptor.WrittenCount = first;
    std::atomic_thread_fence(std::memory_order_release);
    FillRing(ring, end, previous_end - end, kSkipped);
  }
  descriptor.VirtWriteEnd = is_pending ? std::max(end, previous_end) : end;
  std::atomic_thread_fence(std::memory_order_release);  // Readers must see that before they see a new sample.
  // What lies before a channel's first sample is missing whoever writes it.
  if (marks_gaps || previous_end == 0) FillRing(ring, previous_end, first - previous_end, kSkipped);
  WriteRing(ring, first, samples);

  if (!is_pending) {
    descriptor.WrittenCount = first;
    descriptor.AddedCount = static_cast<std::int32_t>(samples.size());
    return;
  }
  // The server may be counting the pending block right now, so `WrittenCount` is not ours to set.
  const std::int64_t room = std::numeric_limits<std::int32_t>::max() - std::int64_t{descriptor.AddedCount};
  descriptor.AddedCount.Add(static_cast<std::int32_t>(std::max<std::int64_t>(0, std::min(end - previous_end, room))));
}

/// Takes note of whether a channel's new samples hold any value. True when its signal has ended or is back.
bool FollowSignal(server::SharedWord<double>& valueless_s, std::span<const float> samples, double new_s) {
  const double before_s = valueless_s;
  if (!std::ranges::all_of(samples, [](float x) { return std::isnan(x); })) {
    valueless_s = 0;
  } else {
    // A pause may cost one whole block, however long that is.
    valueless_s = before_s == 0 ? std::numeric_limits<double>::min() : before_s + std::max(new_s, 0.0);
  }
  const auto is_away = [](double span_s) { return span_s > server::kLongestValuelessS; };
  return is_away(before_s) != is_away(valueless_s);
}

/// Empty when `may_wait` and the server has yet to take the channel's previous block. `time` is that of when the block
/// was made.
std::optional<int> TryPublish(const Connection& connection, const Block& block, const WriteRules& rules, bool may_wait,
                              TimeFrame time, bool& has_signal_changed) {
  const RingAccess rings = connection.Rings();
  const PublishedRecords records(connection);
  if (!records) return Code::kNoServer;
  // In the new time it would stand where nothing has been measured yet, and take its readers there.
  if (TimeFrame::Now(connection) != time) return Code::kOk;
  const server::VirtChanS* record = records.Find(block.channel);
  if (!record) return rules.no_such_channel;
  if (!records.IsListed(*record)) return rules.not_listed;
  if (!(record->rate_hz > 0)) return rules.bad_rate;
  if (block.samples.size() > kLongestPublishedBlock) return rules.block_too_long;
  server::PhysChanS& descriptor = connection.info().PhysChan[record->list_index];
  const std::span<float> ring = rings.Ring(descriptor, 0);
  if (ring.empty()) return WriteCode::kNoRings;
  if (may_wait && descriptor.AddedCount != 0) return std::nullopt;

  server::ChanEntryS& entry = connection.info().ChanEntry[record->list_index];
  entry.CurLevel = entry.MaxLevel != 0 ? dsp::MinMax(block.samples).Peak() / entry.MaxLevel : 0;
  const std::int64_t end = SampleAtTime(block.end_time_s, record->rate_hz) - descriptor.StartCount;
  const std::int64_t new_samples = end - descriptor.VirtWriteEnd;
  StorePublished(descriptor, ring, end, block.samples, rules.marks_gaps);
  has_signal_changed = FollowSignal(connection.state().ledger().valueless_s[record->list_index], block.samples,
                                    new_samples / double{record->rate_hz});
  return Code::kOk;
}

int Publish(const Connection& connection, const Block& block, const WriteRules& rules) {
  const TimeFrame time = followed_time.value_or(TimeFrame::Now(connection));
  std::optional<int> code;
  bool has_signal_changed = false;
  const auto try_publish = [&](bool may_wait) {
    return (code = TryPublish(connection, block, rules, may_wait, time, has_signal_changed)).has_value();
  };
  if (!platform::PollUntil([&] { return try_publish(true); }, kHandOverTimeout)) try_publish(false);
  // Not under the slot's lock.
  if (has_signal_changed) server::NotifyClients(connection.state(), server::Notice::kModify, server::kSignalChanged);
  return *code;
}

int Drive(const Connection& connection, DacBuffers& buffers, const Block& block, const WriteRules& rules) {
  if (const int code = CheckDacIndex(connection.info(), block.channel); code != Code::kOk) return code;
  server::DacReqS& request = connection.info().DacReq[block.channel];
  std::optional<DacOutput> output;
  bool is_held_up = false;
  const auto is_decided = [&] {
    is_held_up = !FindDacOutput(connection, block.channel, output);
    return is_held_up || output || request.ReqCount == 0;
  };
  platform::PollUntil(is_decided, rules.wait_for_dac_module, kDacModulePollStep);
  if (is_held_up) return Code::kNoServer;
  if (!output) {  // The module is gone; the generator runs on, and is heard again when it is back.
    buffers.ReleaseModule(request.last_seen_module);
    request.reopen = 1;
    return Code::kOk;
  }

  const int module_index = output->module_index;
  const DacBuffers::Access buffer = buffers.Open(module_index, request.reopen.Exchange(0) == 1);
  if (buffer.words.empty()) return WriteCode::kNoDacBuffer;
  // The module may have restarted while its buffer was fetched, and the old clock would misplace the block.
  if (!FindDacOutput(connection, block.channel, output)) return Code::kNoServer;
  if (!output || output->module_index != module_index || !output->echo) return WriteCode::kOutOfTime;
  const auto probe = [&]() -> std::optional<qxadc::DeviceInfoBlock> {
    qxadc::DeviceInfoBlock now;
    if (qxadc::QxGetDataExt(output->type, output->dsp, &now) != qxadc::kOk) return std::nullopt;
    return now;
  };
  const bool is_written = WriteDacFrames(buffer.words, buffer.info, *output, block.end_time_s, block.samples,
                                         rules.undoes_attenuation, probe);
  return is_written ? int{Code::kOk} : WriteCode::kOutOfTime;
}

int Write(const Connection& connection, DacBuffers& buffers, const Block& block, const WriteRules& rules) {
  if (const int code = connection.Check(); code != Code::kOk) return code;
  if (block.channel < 0) return Code::kIndexNegative;
  if (!connection.MayWrite()) return WriteCode::kReadOnlyConnection;
  if (block.samples.empty()) return WriteCode::kEmptyBlock;
  if (!(block.end_time_s > 0) || std::isinf(block.end_time_s)) return WriteCode::kTimeNotPositive;
  connection.NoteActivity();

  if (connection.Is(server::ConnectKind::kDac) && block.channel < server::kMaxDacChannels) {
    const int holders = connection.info().DacReq[block.channel].ReqCount;
    if (rules.shares_dac_channel ? holders >= 1 : holders == 1) return Drive(connection, buffers, block, rules);
  }
  return Publish(connection, block, rules);
}

}  // namespace

std::uint32_t CDataportCtrl::FollowTimeZeros() const {
  return (followed_time = TimeFrame::Now(parts_->connection))->time_zeros;
}

int CDataportCtrl::PutData(int channel, double time_s, std::span<const float> data) {
  return Write(parts_->connection, parts_->dac_buffers, {channel, time_s, data}, kPlainWrite);
}

int CDataportCtrl::PutDataNet(int channel, double time_s, std::span<const float> data) {
  return Write(parts_->connection, parts_->dac_buffers, {channel, time_s, data}, kNetWrite);
}

}  // namespace qelora::dataport
