#include "formats/spectrogram_file.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "platform/bytes.h"
#include "platform/files.h"

namespace qelora::formats {
namespace {

constexpr std::array<char, 8> kSignature = {'Q', 'E', 'L', 'G', 'R', 'A', 'M', '1'};
/// The comments, a caption and a unit for each of the three axes, and the read-out format.
constexpr int kTextCount = kSpectrogramCommentLines + 3 * 2 + 1;
constexpr std::uint32_t kMaxTextBytes = 65536;

struct Header {
  std::array<char, 8> signature;
  std::uint32_t columns;
  std::uint32_t rows;
  double x_first;
  double x_last;
  double row_step_s;
  double level_low;
  double level_span;
  std::uint32_t x_table_size;
  std::array<std::uint32_t, kTextCount> text_bytes;
};
static_assert(std::endian::native == std::endian::little);
static_assert(sizeof(Header) == 120);
static_assert(offsetof(Header, x_first) == 16);
static_assert(offsetof(Header, x_table_size) == 56);
static_assert(offsetof(Header, text_bytes) == 60);

constexpr qint64 kMaxFileBytes = sizeof(Header) + kTextCount * kMaxTextBytes + 2 * sizeof(float) * kMaxSpectrogramCells;

/// Pointers to the texts of a spectrogram, const or not, in the order of the file.
template <typename MaybeConstSpectrogram>
auto TextsOf(MaybeConstSpectrogram& spectrogram) {
  std::vector<decltype(&spectrogram.readout_format)> texts;
  for (auto& comment : spectrogram.comments) texts.push_back(&comment);
  for (auto* axis : {&spectrogram.axes.x, &spectrogram.axes.time, &spectrogram.axes.level}) {
    texts.push_back(&axis->caption);
    texts.push_back(&axis->unit);
  }
  texts.push_back(&spectrogram.readout_format);
  return texts;
}

/// Whether `header` is sound and describes a file of exactly `file_bytes`.
bool Describes(const Header& header, std::uint64_t file_bytes) {
  const std::uint64_t cells = std::uint64_t{header.columns} * header.rows;
  if (header.signature != kSignature || header.columns == 0 || header.columns > kMaxSpectrogramCells ||
      cells > kMaxSpectrogramCells || (header.x_table_size != 0 && header.x_table_size != header.columns)) {
    return false;
  }
  for (const double number : {header.x_first, header.x_last, header.x_last - header.x_first,
                              header.row_step_s * header.rows, header.level_low, header.level_span}) {
    if (!std::isfinite(number)) return false;
  }
  if (header.row_step_s <= 0 || header.level_span <= 0) return false;

  std::uint64_t bytes = sizeof(Header) + (header.x_table_size + cells) * sizeof(float);
  for (const std::uint32_t text_bytes : header.text_bytes) {
    if (text_bytes > kMaxTextBytes) return false;
    bytes += text_bytes;
  }
  return bytes == file_bytes;
}

std::vector<float> TakeFloats(const char*& next, std::size_t count) {
  std::vector<float> values(count);
  std::copy_n(next, count * sizeof(float), reinterpret_cast<char*>(values.data()));
  next += count * sizeof(float);
  return values;
}

}  // namespace

bool WriteSpectrogram(const QString& path, const Spectrogram& spectrogram) {
  if (spectrogram.columns <= 0) return false;
  Header header{.signature = kSignature,
                .columns = static_cast<std::uint32_t>(spectrogram.columns),
                .rows = static_cast<std::uint32_t>(spectrogram.cells.size() / spectrogram.columns),
                .x_first = spectrogram.x_first,
                .x_last = spectrogram.x_last,
                .row_step_s = spectrogram.row_step_s,
                .level_low = spectrogram.level_low,
                .level_span = spectrogram.level_span,
                .x_table_size = static_cast<std::uint32_t>(spectrogram.x_table.size()),
                .text_bytes = {}};
  QByteArray bytes(sizeof(Header), '\0');
  for (int index = 0; const QString* text : TextsOf(spectrogram)) {
    const QByteArray utf8 = text->toUtf8();
    header.text_bytes[index++] = static_cast<std::uint32_t>(utf8.size());
    bytes.append(utf8);
  }
  bytes.append(platform::BytesOf(spectrogram.x_table)).append(platform::BytesOf(spectrogram.cells));
  std::memcpy(bytes.data(), &header, sizeof(Header));
  return Describes(header, bytes.size()) && platform::ReplaceFile(path, bytes);
}

std::optional<Spectrogram> ReadSpectrogram(const QString& path) {
  const std::optional<QByteArray> bytes = platform::ReadWholeFile(path, kMaxFileBytes);
  if (!bytes || bytes->size() < qsizetype{sizeof(Header)}) return std::nullopt;
  Header header;
  std::memcpy(&header, bytes->data(), sizeof(Header));
  if (!Describes(header, bytes->size())) return std::nullopt;

  Spectrogram spectrogram;
  spectrogram.x_first = header.x_first;
  spectrogram.x_last = header.x_last;
  spectrogram.row_step_s = header.row_step_s;
  spectrogram.level_low = header.level_low;
  spectrogram.level_span = header.level_span;
  spectrogram.columns = static_cast<int>(header.columns);
  const char* next = bytes->data() + sizeof(Header);
  for (int index = 0; QString * text : TextsOf(spectrogram)) {
    *text = QString::fromUtf8(next, header.text_bytes[index]);
    next += header.text_bytes[index++];
  }
  spectrogram.x_table = TakeFloats(next, header.x_table_size);
  spectrogram.cells = TakeFloats(next, std::size_t{header.columns} * header.rows);
  return spectrogram;
}

}  // namespace qelora::formats
