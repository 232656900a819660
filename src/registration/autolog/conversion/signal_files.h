#pragma once

#include <QDateTime>
#include <QFile>
#include <deque>
#include <span>
#include <vector>

namespace qelora::autolog {

/// Sets the modification time of a file.
void SetRecordingFileTimes(const QString& path, const QDateTime& modified);

/// The pairs of signal files that one data file becomes. Unless they are completed, they are removed again. A killed
/// program leaves their headers empty, so that no reader takes them for a record.
class SignalFiles {
 public:
  explicit SignalFiles(const QString& folder) : folder_(folder) {}
  ~SignalFiles();

  /// Makes the next channel's pair under the first free number.
  [[nodiscard]] bool Add();
  [[nodiscard]] bool Append(int channel, std::span<const float> samples);
  /// Writes the headers, one for each channel.
  [[nodiscard]] bool Complete(std::span<const QByteArray> headers, const QDateTime& modified);

  /// Why one of these failed; otherwise empty.
  const QString& Problem() const { return problem_; }
  /// Of the .ana files, by channel.
  QStringList SamplePaths() const;

 private:
  struct Pair {
    QFile header;
    QFile samples;
  };

  bool Open(QFile& file);
  bool Write(QFile& file, QByteArrayView bytes);

  const QString folder_;
  int number_ = 0;
  std::deque<Pair> pairs_;
  QString problem_;
  bool is_complete_ = false;
};

}  // namespace qelora::autolog
