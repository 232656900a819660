#include "registration/autolog/conversion/converter.h"

#include <QSaveFile>
#include <algorithm>

#include "platform/bytes.h"
#include "platform/text.h"
#include "qxadc/device_type.h"
#include "registration/autolog/conversion/parameter_table.h"
#include "registration/autolog/conversion/sample_stream.h"

namespace qelora::autolog {
namespace {

/// From calibr.cfg, or else from the record at which the file stands. Empty without either.
std::vector<ChannelCalibration> CalibrationOf(QIODevice& input, const DataFile& file, int channels) {
  if (file.calibration) return ParseCalibration(*file.calibration, channels);
  const auto sensor = ReadEmbeddedSensor(input);
  if (!sensor) return {};
  return std::vector(channels, ChannelCalibration{platform::ReadField(sensor->name), platform::ReadField(sensor->unit),
                                                  sensor->sensitivity, sensor->shift, sensor->reference});
}

Conversion Unfinished(const std::stop_token& stop) {
  return stop.stop_requested() ? Conversion::kStopped : Conversion::kFailed;
}

}  // namespace

/// What the headers of a file's channels say.
struct Converter::Layout {
  std::vector<ChannelCalibration> channels;
  std::vector<ChannelScale> scales;
  RateLines rate;
  SignalStart start;
};

Conversion Converter::ConvertDataFile(const DataFile& file, const std::stop_token& stop) {
  QFile input(file.path);
  if (!input.open(QIODevice::ReadOnly)) return Conversion::kFailed;
  const auto header = ReadHeaderByVersion(input);
  if (!header) return Conversion::kNotARecording;
  if (const auto blocks = ReadParameterBlocks(input)) return WriteTable(input, *header, *blocks, file);
  return WriteSignals(input, file, StartOf(recorder_.type, *header), stop);
}

bool Converter::EndRecording() {
  const std::optional<Handover> last = std::exchange(last_, std::nullopt);
  bool is_whole = true;
  for (std::size_t channel = 0; last && channel < last->held_back.size(); ++channel) {
    const QByteArrayView bytes = platform::BytesOf(last->held_back[channel]);
    if (bytes.isEmpty()) continue;
    QFile samples(last->sample_paths[channel]);
    is_whole &= samples.open(QIODevice::Append | QIODevice::Unbuffered) &&
                samples.write(bytes.data(), bytes.size()) == bytes.size();
    SetRecordingFileTimes(samples.fileName(), last->modified);
  }
  return is_whole;
}

bool Converter::Continues(const DataFile& file) const {
  return last_ && last_->path == file.path && last_->part + 1 == file.part;
}

Conversion Converter::WriteTable(QIODevice& input, const CardFileHeader& header, const ParameterBlocks& blocks,
                                 const DataFile& file) const {
  QSaveFile table(file.path.left(file.path.lastIndexOf('.')) + ".dtn");
  // The parts of one file share their name, and a later table must not replace an earlier one.
  if (file.part > 0) table.setFileName(table.fileName().chopped(4) + QString::asprintf("_%03d.dtn", file.part));
  if (!table.open(QIODevice::WriteOnly)) return Conversion::kNoTableFolder;
  if (!WriteParameterTable(input, recorder_.type, header, blocks, file.modified, table) || !table.commit()) {
    return Conversion::kFailed;
  }
  return HasParameterRows(recorder_.type) ? Conversion::kTable : Conversion::kTableWithoutRows;
}

Conversion Converter::WriteSignals(QIODevice& input, const DataFile& file, SignalStart start,
                                   const std::stop_token& stop) {
  const auto header = ReadHeaderBySignature(input);
  if (!header || header->channels < 1 || header->channels > kMostFileChannels) return Conversion::kNotARecording;
  Layout layout{CalibrationOf(input, file, header->channels), {}, {}, std::move(start)};
  if (layout.channels.empty()) return Conversion::kNotARecording;
  const auto rate = WriteConfigScript(recorder_.type, recorder_.base_hz, *header);
  if (!rate) return Conversion::kNoRate;
  layout.rate = *rate;
  for (int channel = 0; channel < header->channels; ++channel) {
    layout.scales.push_back(ScaleOf(recorder_, *header, channel, layout.channels[channel]));
  }
  if (recorder_.type == qxadc::kTypeNerva) SkipChannelRecord(input);
  return HasWideSamples(recorder_.type) ? WriteWide(input, file, layout, stop) : WriteNarrow(input, file, layout, stop);
}

Conversion Converter::WriteNarrow(QIODevice& input, const DataFile& file, const Layout& layout,
                                  const std::stop_token& stop) {
  SignalFiles files(file.signal_folder);
  if (!AddChannels(files, layout, layout.start)) return Conversion::kNoSignalFolder;
  const auto write = [&](int channel, std::int64_t, std::span<const float> values) {
    return !stop.stop_requested() && files.Append(channel, values);
  };
  const bool is_whole = ConvertNarrowSamples(SampleSource<std::int16_t>(input), layout.scales, write);
  return is_whole && files.Complete(file.modified) ? Conversion::kSignals : Unfinished(stop);
}

Conversion Converter::WriteWide(QIODevice& input, const DataFile& file, const Layout& layout,
                                const std::stop_token& stop) {
  const SampleSource<std::int32_t> source(input);
  const int channels = layout.scales.size();
  const int rate_hz = layout.rate.WholeRateHz();
  const bool joins = Continues(file) && std::ssize(last_->held_back) == channels;
  if (!joins && !EndRecording()) return Conversion::kFailed;
  const std::int64_t carried = joins ? last_->held_back[0].size() : 0;

  Handover next{.path = file.path, .part = file.part, .modified = file.modified};
  std::int64_t first_frame = 0;
  if (joins) {
    const std::int64_t last_ms = last_->frames * 1000 / rate_hz;
    if (last_->moved_start) next.moved_start = last_->moved_start->addMSecs(last_ms);
    // Meant so: without time codes, the first part that takes samples over is dated back.
    if (!last_->moved_start && carried > 0) next.moved_start = layout.start.reading.addMSecs(-last_ms);
  } else if (const auto second = file.part == 0 ? FindSecondMark(source, channels, rate_hz, stop) : std::nullopt) {
    first_frame = *second;
    next.moved_start = layout.start.reading.addMSecs(1000 - layout.start.reading.time().msec());
  }
  const std::int64_t frames = carried + source.Count() / channels - first_frame;
  next.frames = file.is_continued ? frames / rate_hz * rate_hz : frames;
  next.held_back.resize(channels);

  SignalFiles files(file.signal_folder);
  if (!AddChannels(files, layout, next.moved_start ? SignalStart{*next.moved_start} : layout.start)) {
    return Conversion::kNoSignalFolder;
  }
  const auto write = [&](int channel, std::int64_t frame, std::span<const float> values) {
    const std::int64_t room = next.frames - (carried + frame - first_frame);
    const auto kept = values.first(std::clamp<std::int64_t>(room, 0, values.size()));
    next.held_back[channel].insert(next.held_back[channel].end(), values.begin() + kept.size(), values.end());
    return !stop.stop_requested() && files.Append(channel, kept);
  };
  for (int channel = 0; joins && channel < channels; ++channel) {
    if (!write(channel, -carried, last_->held_back[channel])) return Unfinished(stop);
  }
  if (!ConvertWideSamples(source, layout.scales, rate_hz, first_frame, write) || !files.Complete(file.modified)) {
    return Unfinished(stop);
  }
  next.sample_paths = files.SamplePaths();
  last_ = std::move(next);
  return Conversion::kSignals;
}

bool Converter::AddChannels(SignalFiles& files, const Layout& layout, const SignalStart& start) const {
  for (int channel = 0; channel < std::ssize(layout.channels); ++channel) {
    const QByteArray header =
        FormatChannelHeader(recorder_, channel, layout.channels[channel], layout.scales[channel], layout.rate, start);
    if (!files.Add(header)) return false;
  }
  return true;
}

}  // namespace qelora::autolog
