#include "simulator/trace_writer.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <cerrno>

#include "platform/bytes.h"
#include "platform/waiting.h"
#include "qxadc/host_journal.h"

namespace qelora::simulator {
namespace {

constexpr std::chrono::milliseconds kWriteInterval{40};
constexpr const char* kSuffixes[] = {"", ".port", ".in", ".out"};

/// A new file in place of an old one, which the module's former self may not have finished with. Invalid, with the
/// cause in errno, when it cannot be made; a pipe is refused, as its reader could stall or end the host.
platform::FileDescriptor BeginAnew(const QByteArray& path) {
  struct stat old;
  if (::lstat(path.constData(), &old) == 0 && S_ISREG(old.st_mode)) ::unlink(path.constData());
  if (::stat(path.constData(), &old) == 0 && S_ISFIFO(old.st_mode)) {
    errno = ESPIPE;
    return {};
  }
  return platform::FileDescriptor(::open(path.constData(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
}

/// False leaves the cause in errno.
bool WriteAll(int file, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t written = ::write(file, bytes.data(), bytes.size());
    if (written < 0 && errno != EINTR) return false;
    if (written > 0) bytes.remove_prefix(written);
  }
  return true;
}

QByteArray LineAt(std::chrono::nanoseconds moment, QJsonObject members) {
  members["clock"] = std::chrono::duration<double>(moment).count();
  return QJsonDocument(members).toJson(QJsonDocument::Compact) + '\n';
}

}  // namespace

TraceWriter::TraceWriter(QString path, std::size_t most_pending_bytes)
    : path_(std::move(path)), most_pending_bytes_(most_pending_bytes) {
  for (int file = 0; file < kFiles; ++file) {
    const QByteArray name = QFile::encodeName(path_ + kSuffixes[file]);
    files_[file] = BeginAnew(name);
    if (!files_[file] && !failure_) failure_ = qt_error_string(errno);
  }
  thread_ = std::jthread([this](const std::stop_token& stop) { KeepWriting(stop); });
}

void TraceWriter::BeginRun(double adc_rate_hz, double dac_rate_hz, std::chrono::nanoseconds start) {
  Add(kRuns, LineAt(start, {{"in", qint64{input_frames_}},
                            {"out", qint64{output_frames_}},
                            {"rate", adc_rate_hz},
                            {"dac_rate", dac_rate_hz}}));
}

void TraceWriter::AddInputs(std::span<const float> volts, std::int64_t frames) {
  input_frames_ += frames;
  Add(kInputs, platform::BytesOf(volts));
}

void TraceWriter::AddOutputs(std::span<const float> volts, std::int64_t frames) {
  output_frames_ += frames;
  Add(kOutputs, platform::BytesOf(volts));
}

void TraceWriter::AddPortChange(const PortLevels& port, std::chrono::nanoseconds moment) {
  QJsonArray shares;
  for (const double share : port.pwm) shares << share;
  Add(kPort, LineAt(moment, {{"lines", qint64{port.lines}}, {"pwm", shares}}));
}

void TraceWriter::Add(File file, QByteArrayView bytes) {
  const std::scoped_lock lock(mutex_);
  if (failure_) return;
  unwritten_bytes_ += bytes.size();
  if (unwritten_bytes_ > most_pending_bytes_) {
    failure_ = "диск не успевает";
  } else {
    pending_[file].append(bytes.data(), bytes.size());
  }
}

void TraceWriter::KeepWriting(const std::stop_token& stop) {
  Pieces pieces;
  for (bool goes_on = true; goes_on;) {
    goes_on = platform::SleepUnlessStopped(kWriteInterval, stop);
    if (const std::optional<QString> failure = WritePending(pieces)) {
      qxadc::ReportError(QString("%1: запись трассы прекращена: %2").arg(path_, *failure));
      return;
    }
  }
}

std::optional<QString> TraceWriter::WritePending(Pieces& pieces) {
  std::unique_lock lock(mutex_);
  pending_.swap(pieces);
  std::optional<QString> failure = failure_;
  lock.unlock();

  std::size_t written = 0;
  for (int file = 0; file < kFiles && !failure; ++file) {
    if (!WriteAll(files_[file].Get(), pieces[file])) failure = qt_error_string(errno);
    written += pieces[file].size();
    pieces[file].clear();
  }

  lock.lock();
  unwritten_bytes_ -= written;
  if (failure) {
    failure_ = failure;
    pending_ = {};
  }
  return failure;
}

}  // namespace qelora::simulator
