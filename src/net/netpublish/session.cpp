#include "net/netpublish/session.h"

#include <QTimeZone>
#include <algorithm>
#include <cmath>

#include "net/common/texts.h"
#include "platform/bytes.h"
#include "platform/waiting.h"

namespace qelora::netpublish {
namespace {

using namespace std::chrono_literals;
using dataport::SampleAtTime;
using dataport::TimeOfSample;

constexpr auto kRequestWindow = 100ms;
/// A record may be played many times faster than it was made, and would overrun the rings in a long period.
constexpr double kLongestPlaybackPeriodS = 0.02;
constexpr double kLeastReportedLossS = 2;

/// A channel is sent when more than half a period's samples wait, as a whole one's may be a little late, or so many
/// that another period would overfill a block.
bool IsDue(std::int64_t waiting, float rate_hz, double period_s) {
  constexpr int kEarlySamples = 10;
  constexpr double kFillMargin = 1.2;
  const auto samples = static_cast<double>(waiting);
  return samples + kEarlySamples > period_s / 2 * rate_hz ||
         (samples + period_s * rate_hz) * kFillMargin >= net::kMostSamples;
}

/// The block from its first value on: receivers put NaN between blocks that do not join. One sample must tell them that
/// a channel has no value now.
std::span<float> WithoutPause(std::span<float> block, bool is_newest) {
  const auto first = std::ranges::find_if_not(block, [](float sample) { return std::isnan(sample); });
  return block.subspan(std::min<std::size_t>(first - block.begin(), block.size() - is_newest));
}

}  // namespace

Session::Session(SenderContext& context, int slot, const platform::TcpSocket& socket, std::stop_token stop)
    : context_(context), port_(context.port), slot_(slot), socket_(socket), stop_(std::move(stop)) {
  on_line_.start();
  ++context_.receivers;
}

Session::~Session() {
  --context_.receivers;
  socket_.Shutdown();
}

void Session::Run() {
  const QString joined =
      QString("Приемник %1 присоединился под номером %2").arg(platform::ToString(socket_.PeerAddress())).arg(slot_);
  context_.WriteLog(joined, kAlways);
  if (context_.log_level >= kReports) net::JournalInformation(joined + start_text_);
  AwaitRequest();
  while (SendRound()) continue;
  context_.WriteLog(QString("Приемник %1 отсоединён").arg(slot_), kAlways);
  if (!stop_.stop_requested()) Report();
}

/// The request changes nothing but the log: blocks are packed without it too.
void Session::AwaitRequest() {
  char request[sizeof(net::ZipRequest)];
  const auto received = socket_.Receive(request, platform::DeadlineIn(kRequestWindow), stop_);
  if (received.size == sizeof request &&
      platform::FromBytes<net::NetMsgHeader>({request, sizeof request}).type == net::NETMSG_ZIP_REQUEST) {
    context_.WriteLog(QString("Используется ZIP-сжатие для приемника %1").arg(slot_), kDetails);
  }
}

bool Session::SendRound() {
  const int round = context_.description_round;
  if (std::exchange(description_round_, round) != round && !Describe()) return false;

  const double period_s = port_.IsFileGPS() ? kLongestPlaybackPeriodS : context_.period_s.load();
  QElapsedTimer timer;
  timer.start();
  const Volume before = data_;
  const double lost_before_s = lost_s_;
  // Each receiver begins elsewhere, and finds packed by others what it comes to later.
  const int count = static_cast<int>(channels_.size());
  for (int step = 0; step < count; ++step) {
    if (!SendChannel((slot_ * count / kSlots + step) % count, period_s)) return false;
  }

  const Volume volume{data_.raw - before.raw, data_.sent - before.sent};
  if (volume.raw > 0) {
    context_.saved_percent = static_cast<int>((volume.raw - volume.sent) * 100 / volume.raw);
    const double time_s = TimeOfSample(channels_[0].progress.next_sample, channels_[0].description.rate_hz);
    context_.WriteLog(QString::asprintf("Клиенту [%d] %zu каналов время %0.2f %ld байт (послано %ld)", slot_,
                                        channels_.size(), time_s, volume.raw, volume.sent),
                      kRounds);
  }
  const auto pause = lost_s_ > lost_before_s ? 0ms : TimeToNextRound(timer, std::lround(period_s * 1000));
  // Where nothing is sent, no failed send would free the slot of a receiver that has left.
  return platform::SleepUnlessStopped(pause, stop_) && !(volume.raw == 0 && HasHungUp());
}

/// Rounds keep to a clock, and one that takes too long is followed at once. Receivers that share packed blocks have one
/// clock; others do not all send at the same moment.
std::chrono::milliseconds Session::TimeToNextRound(const QElapsedTimer& round, std::int64_t period_ms) const {
  const std::int64_t origin_ms = context_.compresses ? 0 : on_line_.msecsSinceReference();
  return std::chrono::milliseconds(period_ms - (round.msecsSinceReference() - origin_ms) % period_ms - round.elapsed());
}

bool Session::HasHungUp() const {
  return platform::WaitForEvents(socket_.Descriptor(), POLLRDHUP, platform::DeadlineIn(0ms), {});
}

bool Session::Describe() {
  const int epoch = context_.time_epoch;
  if (std::exchange(time_epoch_, epoch) != epoch) channels_.clear();
  const std::vector<SentChannel> before = std::exchange(channels_, port_.ReadList([this] {
    std::vector<SentChannel> selected;
    for (const int index : context_.selection.Channels()) {
      if (const auto channel = SentChannel::At(port_, index)) selected.push_back(*channel);
    }
    return selected;
  }));

  net::Description description{StampAt(std::trunc(port_.WorkingTime())), context_.Description(), {}};
  std::vector<net::ChannelStatus> statuses;
  for (SentChannel& channel : channels_) {
    const auto known = std::ranges::find_if(before, [&](const SentChannel& old) { return old.IsSameAs(channel); });
    if (known != before.end()) {
      channel.progress = known->progress;
    } else {
      const std::int64_t start = StartingSample(channel);
      channel.progress = {.next_sample = start, .last_look_sample = start, .last_look_ms = on_line_.elapsed()};
    }
    description.channels.push_back(channel.description);
    statuses.push_back(channel.status);
  }

  const QDateTime moment = QDateTime::fromSecsSinceEpoch(description.time.seconds, Qt::UTC);
  constexpr double kHourS = 3600;
  const double zone_s = std::floor((QDateTime::currentDateTime().offsetFromUtc() + 1) / kHourS) * kHourS;
  context_.WriteLog(QString("Время сервера %1 GMT, разница с локальным %2с").arg(moment.toString("H-m-s")).arg(zone_s),
                    kDetails);
  const auto send = [this](const QByteArray& raw) { return Send(packer_.Pack(raw), raw.size(), service_); };
  return send(net::EncodeDescription(description)) && send(net::EncodeStatus(statuses));
}

bool Session::SendChannel(int number, double period_s) {
  SentChannel& channel = channels_[number];
  SentChannel::Progress& progress = channel.progress;
  const float rate_hz = channel.description.rate_hz;
  if (!(rate_hz > 0) || !channel.Follow(port_)) return true;
  port_.NumFileUsed(channel.cursor.index());
  const std::int64_t now = port_.CurrentSample(channel.cursor.index());
  if (now < 0 || !channel.cursor.IsInPlace()) return true;
  const double possible_s = LongestPossibleSignal(progress, now, rate_hz);
  // The server's time has gone back, as at a seek in a record.
  if (now < progress.next_sample) {
    const std::int64_t start = StartingSample(channel);
    if (progress.next_sample > start + SampleAtTime(2, rate_hz)) progress.next_sample = start;
  }
  constexpr std::int64_t kReach = server::kRingSizes[0] / 2;
  if (const std::int64_t beyond = now - progress.next_sample - kReach; beyond > 0) {
    Skip(progress, beyond, std::clamp(possible_s - TimeOfSample(kReach, rate_hz), 0.0, TimeOfSample(beyond, rate_hz)));
  }
  const PackedSamples next = NextSamples(number, now, IsDue(now - progress.next_sample, rate_hz, period_s));
  return next.messages.isEmpty() || Send(next.messages, next.raw_size, data_);
}

/// All until `now` when they are due, or as far as the other receivers have come.
PackedSamples Session::NextSamples(int number, std::int64_t now, bool is_due) {
  if (!context_.compresses) return is_due ? Pack(number, now) : PackedSamples();
  SentChannel& channel = channels_[number];
  SentChannel::Progress& progress = channel.progress;
  SharedSamples& shared = context_.shared_samples[number];
  std::unique_lock lock(shared.mutex);
  const bool others_are_ahead = shared.channel == channel.cursor.ref() && shared.time_epoch == time_epoch_ &&
                                progress.next_sample < shared.newest.end && shared.newest.end <= now;
  if (!others_are_ahead) {
    if (!is_due) return {};
    PackedSamples packed = Pack(number, now);
    if (!packed.tells_gap) {
      shared.channel = channel.cursor.ref();
      shared.time_epoch = time_epoch_;
      shared.newest = packed;
    }
    return packed;
  }
  const PackedSamples newest = shared.newest;
  lock.unlock();
  if (progress.follows_gap || progress.next_sample != newest.begin) return Pack(number, newest.end);
  progress.next_sample = newest.end;
  return newest;
}

PackedSamples Session::Pack(int number, std::int64_t end) {
  const SentChannel& channel = channels_[number];
  SentChannel::Progress& progress = channels_[number].progress;
  const float rate_hz = channel.description.rate_hz;
  const auto server_start = net::TimeStamp::FromSeconds(port_.GetStartTime());
  PackedSamples packed{.begin = progress.next_sample};
  while (progress.next_sample < end) {
    packed.tells_gap |= progress.follows_gap;
    std::span<float> block = std::span(samples_).first(NextBlockSize(end - progress.next_sample, progress.follows_gap));
    const std::int64_t block_end = progress.next_sample + std::ssize(block);
    const int code = channel.cursor.Read(0, block_end, block);
    // A record's that nobody has read so far, for one. The next round reads them again.
    if (code == dataport::ReadCode::kNotWrittenYet) break;
    if (code < 0) {
      Skip(progress, std::ssize(block), TimeOfSample(std::ssize(block), rate_hz));
      continue;
    }
    if (code == dataport::ReadCode::kHasNan && !progress.follows_gap) block = WithoutPause(block, block_end == end);
    if (!block.empty()) {
      net::EncodeSamples({number, TimeOfSample(block_end, rate_hz), server_start, block}, message_);
      packed.raw_size += message_.size();
      if (context_.compresses) {
        packed.messages.append(packer_.Pack(message_));
      } else {
        packed.messages.append(std::exchange(message_, {}));
      }
    }
    progress.next_sample = block_end;
    progress.follows_gap = false;
  }
  packed.end = progress.next_sample;
  return packed;
}

/// Of what waits, so much can be signal. A channel that goes on after a pause has jumped over the rest, in which it had
/// nothing to lose.
double Session::LongestPossibleSignal(SentChannel::Progress& progress, std::int64_t now, float rate_hz) const {
  const std::int64_t waited = std::exchange(progress.last_look_sample, now) - progress.next_sample;
  const std::int64_t look_ms = on_line_.elapsed();
  return TimeOfSample(waited, rate_hz) +
         static_cast<double>(look_ms - std::exchange(progress.last_look_ms, look_ms)) / 1000;
}

bool Session::Send(QByteArrayView messages, qsizetype raw_size, Volume& volume) {
  if (stop_.stop_requested() || !socket_.Send(messages, stop_)) return false;
  volume.raw += raw_size;
  volume.sent += messages.size();
  return true;
}

void Session::Skip(SentChannel::Progress& progress, std::int64_t samples, double lost_s) {
  progress.next_sample += samples;
  progress.follows_gap |= lost_s > 0;
  lost_s_ += lost_s;
  context_.lost_ms += std::llround(lost_s * 1000);
}

std::int64_t Session::StartingSample(const SentChannel& channel) const {
  const float rate_hz = channel.description.rate_hz;
  // Channels that come from other computers may be hours apart.
  const std::int64_t reached = port_.CurrentSample(channel.cursor.index());
  return SampleAtTime(std::trunc(reached > 0 ? TimeOfSample(reached, rate_hz) : port_.WorkingTime()), rate_hz);
}

net::TimeStamp Session::StampAt(double channel_time_s) const {
  const QDateTime now = QDateTime::currentDateTime();
  net::TimeStamp stamp = net::TimeStamp::FromSeconds(port_.StartTimeByClock() + channel_time_s);
  stamp.minutes_west = static_cast<std::int16_t>(-QTimeZone::systemTimeZone().standardTimeOffset(now) / 60);
  stamp.daylight_saving = now.isDaylightTime();
  return stamp;
}

void Session::Report() const {
  if (context_.log_level < kReports) return;
  const auto size = [](std::int64_t bytes) { return net::FormatScaled(static_cast<double>(bytes), net::kByteUnits); };
  QString text =
      QString(
          "Клиент [%1] отсоединен.\nВремя на линии %2\nОтправлено %3 данных (сжато до %4)\n"
          "Из них %5 служебных данных (сжато до %6)\n ")
          .arg(QString::number(slot_), DurationText(on_line_.elapsed() / 1000), size(service_.raw + data_.raw),
               size(service_.sent + data_.sent), size(service_.raw), size(service_.sent));
  if (lost_s_ > kLeastReportedLossS) text += QString::asprintf("Пропущено %.0f секунд данных.\n", lost_s_);
  net::JournalInformation(text);
  context_.WriteLog(text + start_text_, kReports);
}

QString DurationText(std::int64_t seconds) {
  constexpr int kDayS = 86'400;
  const QTime time = QTime(0, 0).addSecs(static_cast<int>(seconds % kDayS));
  if (seconds >= kDayS) return QString::number(seconds / kDayS) + " дней " + time.toString("HH:mm:ss");
  if (time.hour() > 0) return time.toString("HH:mm:ss");
  return time.minute() > 0 ? time.toString("mm:ss") : time.toString("ss") + " cекунд";
}

}  // namespace qelora::netpublish
