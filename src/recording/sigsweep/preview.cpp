#include "recording/sigsweep/preview.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "dsp/statistics.h"
#include "formats/signal_header.h"
#include "platform/text.h"
#include "recording/sigsweep/folder_content.h"

namespace qelora::sigsweep {
namespace {

using platform::WriteField;

constexpr std::int64_t kSamplesPerRead = 1 << 16;

bool IsPreviewable(const formats::SignalHeader& header) {
  const QString format = header.Text("FORMAT").value_or(QString());
  return header.Text("COMMENT") && header.NonZero("FRQ", 0) >= 1 && header.NonZero("ABSVOLT", 0) > 0 &&
         (format == "f2" || format == "i2" || format == "i");
}

/// Empty after a failed read or a stop. Zero in a gap.
std::optional<dsp::Extremes<float>> BlockExtremes(formats::SampleFile& samples, std::int64_t first, std::int64_t count,
                                                  const std::stop_token& stop) {
  std::vector<float> buffer(std::min(count, kSamplesPerRead));
  std::optional<dsp::Extremes<float>> whole;
  for (std::int64_t done = 0; done < count;) {
    const auto piece = samples.Read(first + done, std::span(buffer).first(std::min(count - done, kSamplesPerRead)));
    if (piece.empty() || stop.stop_requested()) return std::nullopt;
    done += std::ssize(piece);
    if (std::ranges::all_of(piece, [](float value) { return std::isnan(value); })) continue;
    const dsp::Extremes<float> part = dsp::MinMax(std::span<const float>(piece));
    whole = whole ? dsp::Extremes<float>{std::min(whole->min, part.min), std::max(whole->max, part.max)} : part;
  }
  return whole.value_or(dsp::Extremes<float>());
}

bool FillOutline(formats::SampleFile& samples, fileInfoS& record, const std::stop_token& stop) {
  const std::int64_t step = std::max<std::int64_t>(samples.Count() / kOutlinePoints, 1);
  record.decimated = step > 1;
  for (int point = 0; point < std::min<std::int64_t>(samples.Count(), kOutlinePoints); ++point) {
    const auto extremes = BlockExtremes(samples, point * step, step, stop);
    if (!extremes) return false;
    record.maxima[point] = extremes->max;
    record.minima[point] = extremes->min;
  }
  return true;
}

std::optional<Preview> MakePreview(const QString& folder, const PairNames& pair, const ServedFolders& served,
                                   const std::stop_token& stop) {
  if (!pair.samples.endsWith(".ana", Qt::CaseInsensitive)) return std::nullopt;
  const std::optional<ServedFile> header_file = served.Open(folder + pair.header);
  const auto header = header_file ? formats::SignalHeader::Read(header_file->Path()) : std::nullopt;
  if (!header || !IsPreviewable(*header)) return std::nullopt;

  Preview preview{.samples_path = folder + pair.samples, .coding = header->Coding().value()};
  fileInfoS& record = preview.record;
  auto samples = OpenSamples(preview, served);
  if (!samples || samples->Count() == 0 || !FillOutline(*samples, record, stop)) return std::nullopt;

  record.valid = 1;
  record.sample_count = std::min<std::int64_t>(samples->Count(), std::numeric_limits<std::uint32_t>::max());
  WriteField(record.folder, folder);
  WriteField(record.file_name, pair.samples);
  WriteField(record.channel_name, header->Name());
  for (std::size_t i = 0; i < kPreviewKeys.size(); ++i) {
    WriteField(record.values[i], header->Text(kPreviewKeys[i]).value_or(QString()));
  }
  return preview;
}

}  // namespace

std::optional<formats::SampleFile> OpenSamples(const Preview& preview, const ServedFolders& served) {
  const std::optional<ServedFile> file = served.Open(preview.samples_path);
  auto samples = file ? formats::SampleFile::Open(file->Path(), preview.coding) : std::nullopt;
  if (samples && samples->IsBeingWritten()) samples.reset();
  return samples;
}

std::vector<Preview> BuildPreviewRecords(const QString& folder, const ServedFolders& served, std::stop_token stop) {
  std::vector<Preview> previews;
  for (const PairNames& pair : ReadFolder(folder, Links::kFollow).pairs) {
    if (auto preview = MakePreview(folder, pair, served, stop)) previews.push_back(std::move(*preview));
    if (stop.stop_requested()) return {};
  }
  return previews;
}

}  // namespace qelora::sigsweep
