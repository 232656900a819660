#include "recording/writer/record.h"

#include <QDir>
#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "formats/signal_header.h"
#include "recording/writer/clocks.h"

namespace qelora::writer {
namespace {

/// A refused read loses the whole piece, so pieces are small beside the ring.
constexpr int kPiecesPerRing = 10;
constexpr std::size_t kLongestPiece = server::kRingSizes[0] / kPiecesPerRing;
/// An hour that the computer slept is passed while the rings still hold what follows.
constexpr int kRoundsPerTick = 20 * kPiecesPerRing;
/// Bounds a stop behind a disk that is slower than the data.
constexpr int kRoundsBeforeStop = 1000;

/// A header names the whole second in which the record begins, or the next one when that is so near.
constexpr double kNextSecondS = 0.1;

formats::SignalDescription Describe(const dataport::CDataportCtrl& port, const Channel& channel) {
  const int index = channel.index;
  return {.name = channel.name,
          .unit = port.Conversion(index),
          .rate_hz = channel.rate_hz,
          .start = {},
          .min_level = port.MinLevel(index),
          .max_level = port.MaxLevel(index),
          .sense = port.Sense(index),
          .reference = port.Reference(index),
          .correction = port.AFCH(index),
          .dc = port.ShifLevel(index),
          .channel = index + 1,
          .device_type = port.TypeAdc(index),
          .device_number = port.NumDSP(index),
          .serial = (channel.ref.id >> 16) & 0xFFFF,
          .group_name = port.GroupName(index)};
}

}  // namespace

struct Record::Found {
  Channel channel;
  /// Of the same list, since that may shift while the files are made.
  formats::SignalDescription description;
};

Record::Record(dataport::CDataportCtrl& port, SampleWriter& disk, const QString& folder,
               const std::vector<Channel>& channels, TimeSpan span, Warn warn)
    : port_(port), disk_(disk), folder_(folder), span_(span), warn_(std::move(warn)), buffer_(kLongestPiece) {
  std::vector<Found> found = FindAgain(channels);
  // Such a channel would only hold up the end of the others. When there are no others, the record waits for it.
  const auto is_long_cut_off = [&](const Found& one) {
    const double begin_s = span.begin_s - one.channel.lag_s;
    return one.channel.is_cut_off && begin_s - port.CurrentTime(one.channel.index) > kMostLagSeconds;
  };
  if (!std::ranges::all_of(found, is_long_cut_off)) std::erase_if(found, is_long_cut_off);
  if (found.empty()) return;

  std::vector<Channel> present;
  std::ranges::transform(found, std::back_inserter(present), &Found::channel);
  const double start_s = StartTimeByClock(port, present) + span.begin_s;
  QDir().mkpath(folder);
  const std::vector<formats::SignalPair> pairs = formats::FreeSignalPairs(folder, present.size());
  for (std::size_t i = 0; i < present.size(); ++i) {
    tracks_.emplace_back(port, present[i], span, pairs[i]);
    found[i].description.start = QDateTime::fromSecsSinceEpoch(std::floor(start_s + kNextSecondS));
    OutputFile(pairs[i].header_path, OutputFile::Mode::kReplace)
        .Write(formats::FormatSignalHeader(found[i].description));
    files_ << pairs[i].header_path << pairs[i].samples_path;
  }
}

void Record::Tick(int most_lag_ticks) {
  CopyRounds(kRoundsPerTick, false);
  for (Track& track : tracks_) {
    const double patience = std::max(1.0, 2 / (track.channel().rate_hz * kMostLagSeconds));
    if (!track.IsCopying() || track.CountLag(port_) <= patience * most_lag_ticks) continue;
    while (CopyBlock(track, true)) continue;
    track.Close();
    warn_(QString("Данные канала «%1» не поступают, его запись в %2 прекращена.").arg(track.Name(), folder_));
  }
}

void Record::FollowClocks() {
  std::vector<Channel> channels = Channels();
  MeasureLags(port_, channels);
  for (std::size_t i = 0; i < tracks_.size(); ++i) tracks_[i].SetLag(channels[i].lag_s);
}

void Record::HandOnLags(std::vector<Channel>& channels) const {
  for (Channel& channel : channels) {
    const auto track = std::ranges::find(tracks_, channel.ref, [](const Track& track) { return track.channel().ref; });
    if (track != tracks_.end()) channel.lag_s = track->channel().lag_s;
  }
}

void Record::CatchUp() {
  CopyRounds(kRoundsBeforeStop, false);
  CopyRounds(1, true);
  WarnOfMissingEnds();
}

void Record::LogGps(const QString& text) {
  if (text.isEmpty()) return;
  try {
    OutputFile(folder_ + formats::kGpsLogName, OutputFile::Mode::kAppend).Write(text.toLatin1());
  } catch (const FileError& error) {
    if (!std::exchange(warned_of_gps_, true)) warn_(error.Text());
  }
}

void Record::Close() {
  for (Track& track : tracks_) track.Close();
  if (IsOpen()) disk_.Finish();
  disk_.Check();
  WarnOfGaps();
}

void Record::HandOver(const std::vector<Channel>& continued) {
  // On a whole second, like every begin, and one that no channel has passed.
  const double end_s = span_.begin_s + std::floor(RecordedSeconds() + 0.5) + 1;
  if (end_s < span_.end_s) {
    span_.end_s = end_s;
    is_handed_over_ = true;
  }
  const std::vector<dataport::Departure> departures = port_.Departures();
  const auto ref_of = [&](int place) { return continued[place].ref; };
  for (Track& track : tracks_) {
    if (!track.IsCopying()) continue;
    const bool stays =
        dataport::Locate(track.channel().ref, static_cast<int>(continued.size()), ref_of, departures).has_value();
    if (!stays) warn_(QString("Канал «%1» из %2 больше не записывается.").arg(track.Name(), folder_));
    if (stays && track.Follow(port_)) {
      track.EndAt(span_.end_s);
      continue;
    }
    if (stays) {
      warn_(QString("У канала «%1» новое имя, единица, частота или чувствительность: его запись в %2 окончена раньше.")
                .arg(track.Name(), folder_));
    }
    while (CopyBlock(track, true)) continue;
    track.Close();
  }
}

bool Record::IsOpen() const {
  return std::ranges::any_of(tracks_, &Track::IsOpen);
}

bool Record::HasCompleteTrack() const {
  return std::ranges::any_of(tracks_, &Track::IsComplete);
}

double Record::RecordedSeconds() const {
  double seconds = 0;
  for (const Track& track : tracks_) seconds = std::max(seconds, track.RecordedSeconds());
  return seconds;
}

std::vector<Record::Found> Record::FindAgain(const std::vector<Channel>& channels) const {
  const std::vector<Found> listed = port_.ReadList([this] {
    std::vector<Found> all;
    for (const Channel& channel : ReadChannels(port_)) all.push_back({channel, Describe(port_, channel)});
    return all;
  });
  const std::vector<dataport::Departure> departures = port_.Departures();
  const auto ref_of = [&](int candidate) { return listed[candidate].channel.ref; };
  std::vector<Found> present;
  for (const Channel& channel : channels) {
    const std::optional<int> index = dataport::Locate(channel.ref, static_cast<int>(listed.size()), ref_of, departures);
    if (index && listed[*index].channel.rate_hz > 0) {
      present.push_back(listed[*index]);
      present.back().channel.lag_s = channel.lag_s;
      present.back().channel.drift_s = channel.drift_s;
    } else {
      warn_(QString("Канал «%1» недоступен и не записывается в %2.").arg(channel.name, folder_));
    }
  }
  return present;
}

void Record::WarnOfMissingEnds() const {
  constexpr double kLeastToldS = 2;  // Clocks are followed to the second.
  QStringList texts;
  for (const Track& track : tracks_) {
    const double missing_s = RecordedSeconds() - track.RecordedSeconds();
    const double least_told_s = kLeastToldS + dataport::TimeOfSample(2, track.channel().rate_hz);
    if (track.IsCopying() && missing_s > least_told_s) {
      texts << QString("«%1» (%2 с)").arg(track.Name()).arg(missing_s, 0, 'f', 1);
    }
  }
  if (texts.isEmpty()) return;
  warn_(
      QString("Запись в %1 остановлена раньше, чем поступил конец данных каналов: %2.").arg(folder_, texts.join(", ")));
}

void Record::WarnOfGaps() const {
  struct Gap {
    double begin_s;
    double end_s;
    QStringList names;
  };
  std::vector<Gap> gaps;
  for (const Track& track : tracks_) {
    const auto time_of = [&](std::int64_t sample) { return dataport::TimeOfSample(sample, track.channel().rate_hz); };
    for (const auto& [begin, end] : track.Gaps()) gaps.push_back({time_of(begin), time_of(end), {track.Name()}});
  }
  std::ranges::stable_sort(gaps, {}, &Gap::begin_s);
  // Modules stop and go on a little apart.
  constexpr double kMostApartS = 0.5;
  std::vector<Gap> told;
  for (const Gap& gap : gaps) {
    const auto near_ones = std::ranges::lower_bound(told, gap.begin_s - kMostApartS, {}, &Gap::begin_s);
    const auto same = std::find_if(near_ones, told.end(), [&](const Gap& other) {
      return gap.begin_s <= other.end_s && std::abs(gap.end_s - other.end_s) < kMostApartS;
    });
    if (same == told.end()) {
      told.push_back(gap);
    } else {
      same->end_s = std::max(same->end_s, gap.end_s);
      if (!same->names.contains(gap.names.front())) same->names += gap.names;
    }
  }
  if (told.empty()) return;

  constexpr std::size_t kMostTold = 20;
  QStringList texts;
  for (const auto& [begin_s, end_s, names] : std::span(told).first(std::min(told.size(), kMostTold))) {
    const bool is_in_all = names.size() == std::ssize(tracks_);
    texts << QString("с %1 по %2 с (%3)")
                 .arg(begin_s, 0, 'f', 3)
                 .arg(end_s, 0, 'f', 3)
                 .arg(is_in_all ? "все каналы" : "«" + names.join("», «") + "»");
  }
  if (told.size() > kMostTold) texts << QString("и еще %1").arg(told.size() - kMostTold);
  warn_(QString("В записи %1 нет данных: %2.").arg(folder_, texts.join(", ")));
}

void Record::CopyRounds(int most_rounds, bool take_parts) {
  disk_.Check();
  if (!IsOfPresentTimeZero()) return;
  for (bool copied = true; copied && most_rounds-- > 0;) {
    copied = false;
    for (Track& track : tracks_) copied |= CopyBlock(track, take_parts);
  }
}

bool Record::CopyBlock(Track& track, bool take_part) {
  // Told beforehand, since the program may be killed at any moment.
  const auto warn_of_loss = [this] {
    if (std::exchange(warned_of_loss_, true)) return;
    warn_(QString("Часть данных уже стерта в буфере сервера: в %1 на их месте пропуск.").arg(folder_));
  };
  const auto drift_at = [&](double at_s) {
    std::vector<Channel> channels = Channels();
    MeasureLags(port_, channels, at_s);
    return channels[&track - tracks_.data()].drift_s;
  };
  return track.CopyBlock(port_, disk_, buffer_, take_part, {warn_of_loss, drift_at});
}

std::vector<Channel> Record::Channels() const {
  std::vector<Channel> channels;
  std::ranges::transform(tracks_, std::back_inserter(channels), &Track::channel);
  return channels;
}

}  // namespace qelora::writer
