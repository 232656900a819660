#include "formats/signal_samples.h"

#include <QFileInfo>
#include <algorithm>
#include <array>

#include "dsp/convert.h"
#include "platform/file_lock.h"

namespace qelora::formats {
namespace {

constexpr int kWaveHeaderBytes = 44;
constexpr std::size_t kCountsPerRead = 8192;

}  // namespace

bool IsWaveFile(const QString& path) {
  return path.endsWith(".wav", Qt::CaseInsensitive);
}

std::optional<SampleFile> SampleFile::Open(const QString& path, SampleCoding coding) {
  auto file = std::make_unique<QFile>(path);
  if (!QFileInfo(path).isFile() || !file->open(QIODevice::ReadOnly | QIODevice::Unbuffered)) return std::nullopt;
  return SampleFile(std::move(file), coding, IsWaveFile(path) ? kWaveHeaderBytes : 0);
}

SampleFile::SampleFile(std::unique_ptr<QFile> file, SampleCoding coding, int header_bytes)
    : file_(std::move(file)),
      coding_(coding),
      header_bytes_(header_bytes),
      count_(std::max<std::int64_t>(file_->size() - header_bytes, 0) / SampleBytes(coding.format)) {}

bool SampleFile::IsBeingWritten() const {
  return platform::IsByteLocked(file_->handle(), platform::kWholeFile);
}

std::span<float> SampleFile::Read(std::int64_t first, std::span<float> values) {
  if (first < 0 || first >= count_ || !file_->seek(header_bytes_ + first * SampleBytes(coding_.format))) return {};
  values = values.first(std::min<std::size_t>(values.size(), count_ - first));
  switch (coding_.format) {
    case SampleFormat::kInt16:
      return values.first(ReadCounts<std::int16_t>(values));
    case SampleFormat::kInt32:
      return values.first(ReadCounts<std::int32_t>(values));
    case SampleFormat::kFloat32:
      return values.first(ReadStored(values));
  }
  return {};
}

template <typename Sample>
std::size_t SampleFile::ReadStored(std::span<Sample> samples) {
  const qint64 bytes = file_->read(reinterpret_cast<char*>(samples.data()), samples.size_bytes());
  return std::max<qint64>(bytes, 0) / sizeof(Sample);
}

template <typename Count>
std::size_t SampleFile::ReadCounts(std::span<float> values) {
  std::array<Count, kCountsPerRead> counts;
  std::size_t done = 0;
  while (done < values.size()) {
    const std::size_t wanted = std::min(counts.size(), values.size() - done);
    const std::size_t got = ReadStored(std::span(counts).first(wanted));
    dsp::Convert(std::span<const Count>(counts).first(got), values.subspan(done), coding_.gain, -coding_.dc);
    done += got;
    if (got < wanted) break;
  }
  return done;
}

}  // namespace qelora::formats
