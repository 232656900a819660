#include "registration/autolog/conversion/signal_files.h"

#include <algorithm>

#include "platform/bytes.h"

namespace qelora::autolog {

void SetRecordingFileTimes(const QString& path, const QDateTime& modified) {
  QFile file(path);
  if (file.open(QIODevice::ReadOnly)) file.setFileTime(modified, QFile::FileModificationTime);
}

SignalFiles::~SignalFiles() {
  if (is_complete_) return;
  for (const QString& path : std::as_const(paths_)) QFile::remove(path);
}

bool SignalFiles::Add(const QByteArray& header) {
  QString stem;
  do {
    stem = folder_ + QString::asprintf("sig%04d", ++number_);
  } while (QFile::exists(stem + ".anp"));

  QFile header_file(stem + ".anp");
  if (!header_file.open(QIODevice::NewOnly | QIODevice::Unbuffered)) return false;
  paths_ << header_file.fileName();
  QFile& samples = sample_files_.emplace_back(stem + ".ana");
  if (!samples.open(QIODevice::WriteOnly | QIODevice::Unbuffered)) return false;
  paths_ << samples.fileName();
  return header_file.write(header) == header.size();
}

bool SignalFiles::Append(int channel, std::span<const float> samples) {
  const QByteArrayView bytes = platform::BytesOf(samples);
  return bytes.isEmpty() || sample_files_[channel].write(bytes.data(), bytes.size()) == bytes.size();
}

bool SignalFiles::Complete(const QDateTime& modified) {
  for (QFile& file : sample_files_) file.close();
  is_complete_ = std::ranges::all_of(sample_files_, [](const QFile& file) { return file.error() == QFile::NoError; });
  for (const QString& path : std::as_const(paths_)) SetRecordingFileTimes(path, modified);
  return is_complete_;
}

QStringList SignalFiles::SamplePaths() const {
  QStringList paths;
  for (const QFile& file : sample_files_) paths << file.fileName();
  return paths;
}

}  // namespace qelora::autolog
