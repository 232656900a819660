#include <algorithm>
#include <atomic>
#include <vector>

#include "server/dataport/parts.h"
#include "server/dataport/ring_io.h"
#include "server/dataport/source_decade.h"

namespace qelora::dataport {
namespace {

/// How GetData, GetSamples and GetDataNet differ.
struct ReadRules {
  double longest_part_of_ring;
  bool reports_losses;          ///< Zeroes what it cannot deliver, and reports overwritten and skipped samples.
  bool has_zeros_before_start;  ///< In place of the NaN of all other samples that are missing.
};
constexpr ReadRules kCheckedRead{
    .longest_part_of_ring = server::kReadableRingShare, .reports_losses = true, .has_zeros_before_start = true};
constexpr ReadRules kSampleRead{
    .longest_part_of_ring = server::kReadableRingShare, .reports_losses = true, .has_zeros_before_start = false};
constexpr ReadRules kNetRead{.longest_part_of_ring = 0.5, .reports_losses = false, .has_zeros_before_start = true};

int CheckBlock(int decade, std::span<const float> data, const ReadRules& rules) {
  if (decade < 0) return ReadCode::kDecadeNegative;
  if (decade >= server::kDecades) return ReadCode::kDecadeTooLarge;
  if (data.empty() || data.size() > rules.longest_part_of_ring * server::kRingSizes[decade]) return ReadCode::kBadSize;
  return data.data() ? int{Code::kOk} : ReadCode::kNullBuffer;
}

std::int64_t OldestSample(const server::PhysChanS& descriptor, int decade) {
  // Samples are stored up to a cycle before the server counts them.
  const std::int64_t stored = std::max(descriptor.WrittenCount.Load(), descriptor.VirtWriteEnd.Load());
  return stored / server::kDecadeFactors[decade] - server::kRingSizes[decade];
}

/// `end_at` turns the channel's rate into the sample boundary at which the block ends.
int ReadBlock(const Connection& connection, int channel, int decade, auto end_at, std::span<float> data,
              const ReadRules& rules) {
  if (const int code = connection.CheckChannel(channel); code != Code::kOk) return code;
  const RingAccess rings = connection.Rings();
  if (!rings) return ReadCode::kNoRings;
  if (const int code = CheckBlock(decade, data, rules); code != Code::kOk) return code;
  const server::PhysChanS& descriptor = connection.info().PhysChan[channel];
  const std::span<const float> ring = rings.Ring(descriptor, decade);
  const auto refuse = [&](int code) {
    if (rules.reports_losses) std::ranges::fill(data, 0.0f);
    return code;
  };

  const std::int64_t end = end_at(server::ChannelRateHz(connection.info(), channel));
  const std::int64_t start_count = descriptor.StartCount;
  const auto is_unwritten = [&] { return end > start_count + descriptor.WrittenCount; };
  if (ring.empty() || is_unwritten()) return refuse(ReadCode::kNotWrittenYet);
  if (end < 0) return ReadCode::kTimeNegative;

  const std::int64_t lag = decade > 0 ? server::kDecadeLagSamples : 0;
  const std::int64_t first = (end - start_count) / server::kDecadeFactors[decade] - std::ssize(data) - lag;
  const std::int64_t time_zero = -start_count / server::kDecadeFactors[decade];
  const bool has_nan = ReadRing(ring, first, rules.has_zeros_before_start ? time_zero : first, data);
  // Judged after the copy, since the writer may clear the ring under a reader that is held up, or overtake it.
  std::atomic_thread_fence(std::memory_order_acquire);
  if (is_unwritten() || descriptor.StartCount != start_count) return refuse(ReadCode::kNotWrittenYet);
  if (rules.reports_losses && first < OldestSample(descriptor, decade)) return refuse(ReadCode::kOverwritten);
  connection.NoteActivity();
  return rules.reports_losses && has_nan ? int{ReadCode::kHasNan} : Code::kOk;
}

auto EndAtTime(double time_s) {
  return [time_s](float rate_hz) { return time_s < 0 ? -1 : SampleAtTime(time_s, rate_hz); };
}

/// Whether the channel is one of a record that playback has gone past, since nobody reads it.
bool IsLeftBehind(const server::ServerInfoS& info, int channel) {
  return server::InFileMode(info) && info.ReaderCommand == server::PlaybackCommand::kPlaying &&
         info.FileChan[channel].Valid != 0 && info.positioned[channel] == 0;
}

double FileStartTime(const server::ServerInfoS& info, int file) {
  if (file >= server::kMaxChannels) return ReadCode::kNoSuchFile;
  return static_cast<double>(info.FileChan[file].start_time.seconds);
}

}  // namespace

std::int64_t CDataportCtrl::CurrentSample(int channel) {
  const Connection& connection = parts_->connection;
  if (const int code = connection.Check(); code != Code::kOk) return code;
  parts_->EmitPending();
  if (!connection.IsListed(channel)) return channel < 0 ? Code::kIndexNegative : Code::kIndexTooLarge;
  connection.NoteActivity();
  const server::ServerInfoS& info = connection.info();
  // It will go on where playback stands, and so must its new reader.
  if (IsLeftBehind(info, channel)) return SampleAtTime(info.ReaderPosition, server::ChannelRateHz(info, channel));
  const server::PhysChanS& descriptor = info.PhysChan[channel];
  return std::max<std::int64_t>(0, descriptor.StartCount + descriptor.WrittenCount);
}

double CDataportCtrl::OriginTime(int channel) const {
  const Connection& connection = parts_->connection;
  if (connection.CheckChannel(channel) != Code::kOk) return 0;
  return TimeOfSample(connection.info().PhysChan[channel].StartCount, ChannelRateHz(connection.info(), channel));
}

double CDataportCtrl::CurrentTime(int channel) {
  const server::ServerInfoS& info = PointAllInfo();
  if (channel < 0) return FileStartTime(info, -1 - channel);
  const std::int64_t sample = CurrentSample(channel);
  if (sample < 0) return static_cast<double>(sample);
  if (info.ChanEntry[channel].Kind != ChannelKind::kPulse) return TimeOfSample(sample, ChannelRateHz(info, channel));
  double time_s = 0;
  GetInfLast(channel, &time_s, nullptr, nullptr);
  return time_s;
}

int CDataportCtrl::GetData(int channel, int decade, double time_s, std::span<float> data) {
  return ReadBlock(parts_->connection, channel, decade, EndAtTime(time_s), data, kCheckedRead);
}

int CDataportCtrl::GetSamples(int channel, int decade, std::int64_t end, std::span<float> data) {
  return ReadBlock(
      parts_->connection, channel, decade, [end](float) { return end; }, data, kSampleRead);
}

void CDataportCtrl::TouchRing(int channel) const {
  constexpr std::size_t kSamplesPerPage = 4096 / sizeof(float);
  const Connection& connection = parts_->connection;
  if (connection.CheckChannel(channel) != Code::kOk) return;
  const RingAccess rings = connection.Rings();
  if (!rings) return;
  const std::span<const float> ring = rings.Ring(connection.info().PhysChan[channel], 0);
  for (std::size_t n = 0; n < ring.size(); n += kSamplesPerPage) {
    [[maybe_unused]] const volatile float sample = ring[n];
  }
}

int CDataportCtrl::GetDataNet(int channel, int decade, double time_s, std::span<float> data) {
  return ReadBlock(parts_->connection, channel, decade, EndAtTime(time_s), data, kNetRead);
}

int CDataportCtrl::GetDatawFreq(int channel, float rate_hz, double time_s, std::span<float> data) {
  if (!(rate_hz > 0)) return ReadCode::kBadRate;
  if (const int code = parts_->connection.CheckChannel(channel); code != Code::kOk) return code;
  const float ratio = ChannelRateHz(PointAllInfo(), channel) / rate_hz;
  const int decade = SourceDecade(ratio);
  const double step = double{ratio} / server::kDecadeFactors[decade];
  if (step == 1) return GetData(channel, decade, time_s, data);

  const double length = static_cast<double>(data.size()) * step + 0.5;
  if (!(length < server::kRingSizes[decade])) return ReadCode::kBadSize;
  thread_local std::vector<float> source;  // Kept, since a reader comes back with every block.
  source.resize(static_cast<std::size_t>(length) + 1);
  const int code = GetData(channel, decade, time_s, source);
  // Evenly from the first of `source` to just short of its last.
  if (code >= 0) Interpolate(source, 0, (source.size() - 1.0) / static_cast<double>(data.size()), data);
  return code;
}

int CDataportCtrl::GetDataVar(int /*channel*/, int /*decade*/, double /*time_s*/, int /*size*/,
                              const QVariant& data) const {
  if (data.metaType() != QMetaType::fromType<float*>()) return ReadCode::kWrongVariantType;
  return data.value<float*>() ? int{Code::kOk} : ReadCode::kNullVariant;
}

}  // namespace qelora::dataport
