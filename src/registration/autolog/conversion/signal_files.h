#pragma once

#include <QDateTime>
#include <QFile>
#include <deque>
#include <span>

namespace qelora::autolog {

/// Sets the modification time of a file.
void SetRecordingFileTimes(const QString& path, const QDateTime& modified);

/// The pairs of signal files that one data file becomes. Unless they are completed, they are removed again.
class SignalFiles {
 public:
  explicit SignalFiles(const QString& folder) : folder_(folder) {}
  ~SignalFiles();

  /// Makes the next channel's pair under the first free number.
  [[nodiscard]] bool Add(const QByteArray& header);
  [[nodiscard]] bool Append(int channel, std::span<const float> samples);
  [[nodiscard]] bool Complete(const QDateTime& modified);

  /// Of the .ana files, by channel.
  QStringList SamplePaths() const;

 private:
  const QString folder_;
  int number_ = 0;
  QStringList paths_;
  std::deque<QFile> sample_files_;
  bool is_complete_ = false;
};

}  // namespace qelora::autolog
