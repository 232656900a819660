#include "registration/autolog/conversion/signal_files.h"

#include <QDir>

#include "platform/bytes.h"
#include "platform/files.h"

namespace qelora::autolog {

void SetRecordingFileTimes(const QString& path, const QDateTime& modified) {
  QFile file(path);
  if (file.open(QIODevice::ReadOnly)) file.setFileTime(modified, QFile::FileModificationTime);
}

SignalFiles::~SignalFiles() {
  if (is_complete_) return;
  for (auto& [header, samples] : pairs_) {
    if (header.isOpen()) header.remove();
    if (samples.isOpen()) samples.remove();
  }
}

bool SignalFiles::Add() {
  QString stem;
  do {
    stem = folder_ + QString::asprintf("sig%04d", ++number_);
  } while (QFile::exists(stem + ".anp") || QFile::exists(stem + ".ana"));
  auto& [header, samples] = pairs_.emplace_back();
  header.setFileName(stem + ".anp");
  samples.setFileName(stem + ".ana");
  return Open(header) && Open(samples);
}

bool SignalFiles::Append(int channel, std::span<const float> samples) {
  return Write(pairs_[channel].samples, platform::BytesOf(samples));
}

bool SignalFiles::Complete(std::span<const QByteArray> headers, const QDateTime& modified) {
  for (std::size_t channel = 0; channel < pairs_.size(); ++channel) {
    if (!Write(pairs_[channel].header, headers[channel])) return false;
  }
  for (auto& [header, samples] : pairs_) {
    for (QFile* file : {&header, &samples}) {
      file->setFileTime(modified, QFile::FileModificationTime);
      file->close();
    }
  }
  return is_complete_ = true;
}

QStringList SignalFiles::SamplePaths() const {
  QStringList paths;
  for (const Pair& pair : pairs_) paths << pair.samples.fileName();
  return paths;
}

bool SignalFiles::Open(QFile& file) {
  if (file.open(QIODevice::WriteOnly | QIODevice::NewOnly | QIODevice::Unbuffered)) return true;
  problem_ = QDir(folder_).exists() ? file.errorString() : "не найдена директория в ПК";
  return false;
}

bool SignalFiles::Write(QFile& file, QByteArrayView bytes) {
  if (platform::WriteAll(file, bytes)) return true;
  problem_ = file.errorString();
  return false;
}

}  // namespace qelora::autolog
