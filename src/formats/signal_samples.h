#pragma once

// The sample file of a recorded channel. See docs/formats/signal-files.md.

#include <QFile>
#include <QString>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

namespace qelora::formats {

enum class SampleFormat : std::int32_t { kInt16 = 0, kInt32 = 1, kFloat32 = 2 };

constexpr int SampleBytes(SampleFormat format) {
  return format == SampleFormat::kInt16 ? 2 : 4;
}

/// How a file's samples become physical values: an integer is count * `gain` + `dc`, and a float stands as it is.
struct SampleCoding {
  SampleFormat format = SampleFormat::kFloat32;
  float gain = 1;
  float dc = 0;

  bool operator==(const SampleCoding&) const = default;
};

/// Reads a sample file of any length in bounded memory.
class SampleFile {
 public:
  /// Opens an .ana file, or a .wav file whose samples follow a 44-byte header. Empty when it cannot be read.
  static std::optional<SampleFile> Open(const QString& path, SampleCoding coding);

  /// The whole samples that the file held when it was opened.
  std::int64_t Count() const { return count_; }

  /// Whether a recorder still writes the file: it holds a lock on `kWholeFile` for so long.
  bool IsBeingWritten() const;

  /// Fills `values` from sample number `first` on and returns the part that was filled, which is shorter at the end of
  /// the file or after an error.
  std::span<float> Read(std::int64_t first, std::span<float> values);

 private:
  SampleFile(std::unique_ptr<QFile> file, SampleCoding coding, int header_bytes);

  template <typename Sample>
  std::size_t ReadStored(std::span<Sample> samples);
  template <typename Count>
  std::size_t ReadCounts(std::span<float> values);

  std::unique_ptr<QFile> file_;
  SampleCoding coding_;
  int header_bytes_;
  std::int64_t count_;
};

/// Whether a sample file is a WAVE file, by its name.
bool IsWaveFile(const QString& path);

}  // namespace qelora::formats
