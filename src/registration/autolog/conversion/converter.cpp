#include "registration/autolog/conversion/converter.h"

#include <QSaveFile>
#include <algorithm>
#include <cmath>

#include "platform/bytes.h"
#include "platform/files.h"
#include "platform/text.h"
#include "qxadc/device_type.h"
#include "registration/autolog/conversion/parameter_table.h"
#include "registration/autolog/conversion/sample_stream.h"

namespace qelora::autolog {
namespace {

Conversion Failure(const QString& problem) {
  return {Conversion::kFailed, problem};
}

/// Of a file that has no whole header.
Conversion CutFailure(const QIODevice& input) {
  return Failure(input.size() == 0 ? "файл пуст" : "файл обрезан");
}

}  // namespace

/// What the headers of a file's channels say.
struct Converter::Layout {
  Moment own_start;  ///< By the file's header.
  std::vector<ChannelCalibration> channels = {};
  std::vector<ChannelScale> scales = {};
  RateLines rate = {};
};

Conversion Converter::ConvertDataFile(const DataFile& file, const std::stop_token& stop) {
  QFile input(file.path);
  if (!input.open(QIODevice::ReadOnly)) return Failure(input.errorString());
  const auto header = ReadHeaderByVersion(input);
  if (!header) return CutFailure(input);
  if (const auto blocks = ReadParameterBlocks(input)) return WriteTable(input, *header, *blocks, file);
  return WriteSignals(input, file, StartOf(recorder_.type, *header), stop);
}

QString Converter::EndRecording() {
  const std::optional<Handover> last = std::exchange(last_, std::nullopt);
  QString problem;
  for (std::size_t channel = 0; last && channel < last->held_back.size(); ++channel) {
    const QByteArrayView bytes = platform::BytesOf(last->held_back[channel]);
    if (bytes.isEmpty()) continue;
    QFile samples(last->sample_paths[channel]);
    const bool is_whole = samples.open(QIODevice::Append | QIODevice::Unbuffered) && platform::WriteAll(samples, bytes);
    if (!is_whole) problem = samples.errorString();
    samples.close();
    SetRecordingFileTimes(samples.fileName(), last->modified);
  }
  return problem;
}

Conversion Converter::WriteTable(QIODevice& input, const CardFileHeader& header, const ParameterBlocks& blocks,
                                 const DataFile& file) const {
  QSaveFile table(file.table_path);
  if (!table.open(QIODevice::WriteOnly | QIODevice::Unbuffered)) return {Conversion::kNoTableFolder};
  const QDateTime start = header.start_s != 0 ? QDateTime::fromSecsSinceEpoch(header.start_s) : file.modified;
  if (!WriteParameterTable(input, recorder_, header, blocks, start, table) || !table.commit()) {
    return Failure(table.error() != QFile::NoError ? table.errorString() : input.errorString());
  }
  return {HasParameterRows(recorder_.type) ? Conversion::kTable : Conversion::kTableWithoutRows};
}

Conversion Converter::WriteSignals(QFile& input, const DataFile& file, Moment own_start, const std::stop_token& stop) {
  const auto header = ReadHeaderBySignature(input);
  if (!header) return CutFailure(input);
  const int channels = header->channels;
  if (channels < 1 || channels > kMostFileChannels) return Failure(QString("в нем %1 каналов").arg(channels));
  Layout layout{.own_start = own_start};
  int undescribed_channels = 0;
  if (file.calibration) {
    layout.channels = ParseCalibration(*file.calibration);
    undescribed_channels = std::max<int>(channels - layout.channels.size(), 0);
    layout.channels.resize(channels);
    for (int channel = channels - undescribed_channels; channel < channels; ++channel) {
      layout.channels[channel] = UnknownChannel(channel);
    }
  } else if (const auto sensor = ReadEmbeddedSensor(input)) {
    layout.channels.assign(channels, {platform::ReadField(sensor->name), platform::ReadField(sensor->unit),
                                      sensor->sensitivity, sensor->shift, sensor->reference});
  } else {
    return Failure("каналы не описаны ни в нем, ни в calibr.cfg");
  }
  const auto rate = WriteConfigScript(recorder_.type, recorder_.base_hz, *header);
  if (!rate) return Failure("неизвестна частота дискретизации");
  layout.rate = *rate;
  for (int channel = 0; channel < channels; ++channel) {
    layout.scales.push_back(ScaleOf(recorder_, *header, channel, layout.channels[channel]));
  }
  if (recorder_.type == qxadc::kTypeNerva) SkipChannelRecord(input);
  Conversion conversion = WriteChannels(input, file, layout, stop);
  conversion.undescribed_channels = undescribed_channels;
  return conversion;
}

Conversion Converter::WriteChannels(QFile& input, const DataFile& file, const Layout& layout,
                                    const std::stop_token& stop) {
  const int channels = layout.scales.size();
  const double rate_hz = layout.rate.rate_hz;
  const bool is_wide = HasWideSamples(recorder_.type);
  const std::int64_t frames =
      (input.size() - input.pos()) / (is_wide ? sizeof(std::int32_t) : sizeof(std::int16_t)) / channels;
  if (frames == 0) return Failure("в нем нет измерений");

  const bool follows = last_ && last_->recording == file.recording && last_->next_part == file.part;
  const Moment start = follows ? last_->next_start : layout.own_start;
  const std::optional<Moment> coded_start = follows && last_->is_coded ? std::optional(start) : std::nullopt;
  if (!follows || std::ssize(last_->held_back) != channels) {
    if (const QString problem = EndRecording(); !problem.isEmpty()) return Failure(problem);
  }
  const std::int64_t first_frame = last_ ? -std::ssize(last_->held_back[0]) : 0;

  SignalFiles files(file.signal_folder);
  for (int channel = 0; channel < channels; ++channel) {
    if (!files.Add()) return Failure(files.Problem());
  }
  // Where the last second begins is known only when all codes are.
  const bool holds_back = is_wide && file.is_continued;
  const std::int64_t rest_from =
      holds_back ? std::max(frames - static_cast<std::int64_t>(1.5 * rate_hz) - 2, first_frame) : frames;
  std::vector<std::vector<float>> rest(channels);
  const auto write = [&](int channel, std::int64_t frame, std::span<const float> values) {
    const auto written = values.first(std::clamp<std::int64_t>(rest_from - frame, 0, values.size()));
    if (holds_back) rest[channel].insert(rest[channel].end(), values.begin() + written.size(), values.end());
    return !stop.stop_requested() && files.Append(channel, holds_back ? written : values);
  };
  const auto unfinished = [&]() -> Conversion {
    if (stop.stop_requested()) return {Conversion::kStopped};
    return Failure(files.Problem().isEmpty() ? input.errorString() : files.Problem());
  };
  for (int channel = 0; last_ && channel < channels; ++channel) {
    if (!write(channel, first_frame, last_->held_back[channel])) return unfinished();
  }
  std::vector<TimeCode> codes;
  TimeCodeStrings strings = last_ ? last_->strings : TimeCodeStrings();
  const bool is_whole =
      is_wide ? ConvertWideSamples(SampleSource<std::int32_t>(input), layout.scales, codes, strings, write)
              : ConvertNarrowSamples(SampleSource<std::int16_t>(input), layout.scales, write);
  if (!is_whole) return unfinished();

  const std::optional<TimeAxis> coded_axis = TimeAxis::ByCodes(codes, rate_hz, coded_start);
  const TimeAxis axis = coded_axis.value_or(TimeAxis(start, rate_hz));
  // By the last codes, since the recorder's clock has drifted.
  constexpr std::size_t kLastCodes = 9;
  const TimeAxis end_axis =
      TimeAxis::ByCodes(std::span(codes).last(std::min(codes.size(), kLastCodes)), rate_hz, axis.At(0)).value_or(axis);
  std::int64_t last_second = end_axis.LastSecondBy(frames);
  // Its code stands where the recorder's clock had it, and must not be torn.
  const bool has_code = !codes.empty() && std::abs(codes.back().frame - last_second) < rate_hz / 2;
  if (has_code) last_second = codes.back().frame;
  std::int64_t own_rest = holds_back ? std::max(last_second - rest_from, std::int64_t{0}) : 0;
  if (own_rest == 0 && rest_from == first_frame) own_rest = std::ssize(rest[0]);  // No part stays empty.
  std::vector<QByteArray> headers;
  for (int channel = 0; channel < channels; ++channel) {
    const auto end = rest[channel].begin() + own_rest;
    if (!files.Append(channel, std::span(rest[channel].begin(), end))) return unfinished();
    rest[channel].erase(rest[channel].begin(), end);
    headers.push_back(FormatChannelHeader(recorder_, channel, layout.channels[channel], layout.scales[channel],
                                          layout.rate, axis.At(first_frame)));
  }
  if (!files.Complete(headers, file.modified)) return unfinished();
  strings.BeginPart(frames);
  last_ = {file.recording,     file.part + 1,   end_axis.At(frames), coded_axis || coded_start,
           std::move(strings), std::move(rest), files.SamplePaths(), file.modified};
  return {Conversion::kSignals};
}

}  // namespace qelora::autolog
