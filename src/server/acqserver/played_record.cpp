#include "server/acqserver/played_record.h"

#include <QDir>
#include <QFileInfo>
#include <algorithm>
#include <cmath>
#include <tuple>

#include "formats/signal_folder.h"
#include "formats/signal_header.h"
#include "platform/text.h"
#include "server/acqserver/time_base.h"
#include "server/shared/gps_text.h"

namespace qelora::acqserver {
namespace {

using formats::SampleFormat;

constexpr float kRateWithoutFrqHz = 10000;
constexpr qsizetype kLongestUnit = 100;
constexpr std::size_t kPieceSamples = 32768;
constexpr double kLevelDecay = 0.9;

/// A channel that is taken up again, or for the first time, comes with so much of its past. Else a program that reads
/// back from its first block would take zeros for data.
constexpr double kPastS = 10;
constexpr std::int64_t kMostPastSamples = kRingSizes[0] / 2;

/// 32-bit files hold counts of 24 bits.
constexpr double kInt16FullScale = 1 << 15;
constexpr double kInt32FullScale = 1 << 23;

std::int32_t IntegerOr(const formats::SignalHeader& header, const char* key, std::int32_t fallback) {
  bool ok = false;
  const int value = header.Text(key).value_or(QString()).toInt(&ok);
  return ok ? value : fallback;
}

/// All that the header alone tells. The rate stays 0 when the header has none to play at.
FileChanS ToFileRecord(const formats::SignalHeader& header) {
  const auto number = [&](const char* key, double fallback) {
    return static_cast<float>(header.NonZero(key, fallback));
  };
  FileChanS record{};
  record.gain = number("GAIN", 1);
  record.volts_per_count = number("ABSVOLT", 1);
  record.rate_hz = std::max(number("FRQ", 0), 0.0f);
  record.sense = number("SENSE", 1);
  record.amplify = number("AMPL", 1);
  record.reference = number("REFER", kDefaultReference);
  record.dc = number("DC", 0);
  record.max_level = number("MAXLEVEL", 1);
  platform::WriteField(record.unit,
                       header.Text("CONVERT").value_or(QString::fromUtf16(kMillivolts)).left(kLongestUnit));
  // One that is longer than any path of a live channel is none.
  std::ignore = platform::WritePathField(record.afch, header.Correction());
  if (const auto start = header.Start()) record.start_time = ToTimeRecord(*start);
  record.device_type = IntegerOr(header, "TypeAdc", -1);
  record.device_serial = IntegerOr(header, "Serial", -1);
  return record;
}

/// What stands for a header without any text.
formats::SignalHeader BlankHeader() {
  return formats::SignalHeader("\nFRQ 20000\nABSVOLT 0.003\nSENSE 0.001\nMAXLEVEL 10000");
}

Channel ToChannel(int index, const QString& name, const FileChanS& record, float gain) {
  Channel channel{Source::kFile};
  channel.parameters = DefaultParameters(name, platform::ReadField(record.unit));
  channel.parameters.Shift = record.dc;
  ChanEntryS& entry = channel.entry;
  entry.ParamIndex = entry.ChanId = index;
  entry.Kind = ChannelKind::kAdc;
  entry.Freq = record.rate_hz;
  entry.Gain = gain;
  entry.Offset = record.dc;
  entry.MaxLevel = record.max_level;
  return channel;
}

double FullScale(const FileChanS& record, formats::SampleCoding coding) {
  if (coding.format == SampleFormat::kInt16) return kInt16FullScale * std::abs(coding.gain);
  if (coding.format == SampleFormat::kInt32) return kInt32FullScale * std::abs(coding.gain);
  return record.max_level > 0 ? record.max_level : record.volts_per_count * kInt16FullScale;
}

}  // namespace

PlayedRecord::PlayedRecord(const QString& folder, ServerInfoS& info)
    : info_(info), gps_log_(QDir(folder).filePath(formats::kGpsLogName)), piece_(kPieceSamples) {
  bool has_time_zero = false;
  for (const formats::SignalPair& pair : formats::ListSignalPairs(folder)) {
    const auto header = formats::SignalHeader::Read(pair.header_path);
    if (!header || files_.size() == kMaxChannels) continue;
    const bool is_blank = QFileInfo(pair.header_path).size() == 0;
    FileChanS record = ToFileRecord(is_blank ? BlankHeader() : *header);
    const auto coding = is_blank ? std::nullopt : header->Coding();
    File file{std::nullopt, coding.value_or(formats::SampleCoding())};
    if (coding && record.rate_hz > 0) file.samples = formats::SampleFile::Open(pair.samples_path, *coding);
    if (file.samples && file.samples->Count() == 0) file.samples.reset();
    file.full_scale = FullScale(record, file.coding);

    if (record.rate_hz == 0) record.rate_hz = kRateWithoutFrqHz;
    record.Valid = record.open_file = file.samples.has_value();
    record.Duration = file.samples ? static_cast<double>(file.samples->Count()) / record.rate_hz : 0;
    record.WavFile = formats::IsWaveFile(pair.samples_path);
    record.Format = static_cast<std::int32_t>(file.coding.format);
    if (record.start_time.seconds != 0 && !std::exchange(has_time_zero, true)) info.start_time = record.start_time;

    info.FileChan[files_.size()] = record;
    channels_.push_back(ToChannel(static_cast<int>(files_.size()), header->Name(), record, file.coding.gain));
    files_.push_back(std::move(file));
  }
  if (channels_.empty()) {
    info.FileChan[0] = ToFileRecord(BlankHeader());
    channels_.push_back(ToChannel(0, "Signal 1", info.FileChan[0], 1));
  }

  info.gps_open_file = HasHeaders() && QFileInfo(gps_log_).isFile() && gps_log_.open(QIODevice::ReadOnly);
  info.gps_file_position = 0;
  info.gps_file_length = static_cast<std::int32_t>(std::min<qint64>(gps_log_.size(), INT32_MAX));
}

PlayedRecord::~PlayedRecord() {
  for (FileChanS& record : std::span(info_.FileChan).first(files_.size())) record.Valid = record.open_file = 0;
  info_.gps_open_file = 0;
}

double PlayedRecord::DurationS() const {
  double longest_s = 0;
  for (std::size_t channel = 0; channel < files_.size(); ++channel) {
    longest_s = std::max(longest_s, +info_.FileChan[channel].Duration);
  }
  return longest_s;
}

bool PlayedRecord::Play(int channel, double from_s, double to_s, ChannelRings& rings) {
  File& file = files_[channel];
  if (!file.samples) return true;
  const std::int64_t first = rings.SampleAt(from_s);
  const std::int64_t wanted_end = rings.SampleAt(to_s);
  const std::int64_t end = std::min(wanted_end, file.samples->Count());
  if (first > end) return false;

  const std::int64_t past = std::min(rings.SampleAt(kPastS), kMostPastSamples) - (end - first);
  const std::int64_t oldest = std::clamp<std::int64_t>(first - past, 0, first);
  if (rings.First() > oldest || rings.Count() < oldest || rings.Count() > first) rings.MoveTo(oldest);
  rings.DecayLevel(kLevelDecay);
  while (rings.Count() < end) {
    const auto wanted = std::span(piece_).first(std::min<std::size_t>(piece_.size(), end - rings.Count()));
    const std::span<const float> values = file.samples->Read(rings.Count(), wanted);
    if (values.empty()) return false;
    rings.Append(values);
    NoteLevel(file, values, rings);
  }
  return end == wanted_end;
}

void PlayedRecord::PlayGpsText(double from_s, double to_s) {
  const double duration_s = info_.FileChan[0].Duration;
  if (!gps_log_.isOpen() || duration_s <= 0) return;
  const auto offset_at = [&](double time_s) {
    return std::llround(std::min(time_s / duration_s, 1.0) * info_.gps_file_length);
  };

  // The ring holds less than a seek can ask for, and only the newest text matters.
  std::array<char, sizeof(GpsTextS::characters) - 1> text;
  const qint64 end = offset_at(to_s);
  const qint64 first = std::max<qint64>(offset_at(from_s), end - std::ssize(text));
  const qint64 length = gps_log_.seek(first) ? gps_log_.read(text.data(), end - first) : 0;
  if (length > 0) AppendGpsText(info_.GpsTextRing, {text.data(), static_cast<std::size_t>(length)});
  info_.gps_file_position = static_cast<std::int32_t>(end);
}

void PlayedRecord::NoteLevel(const File& file, std::span<const float> values, ChannelRings& rings) const {
  auto extremes = dsp::MinMax(values);
  if (file.coding.format != SampleFormat::kFloat32) {
    extremes = {extremes.min - file.coding.dc, extremes.max - file.coding.dc};
  }
  rings.NotePeak(extremes.Peak() / file.full_scale);
}

}  // namespace qelora::acqserver
