#pragma once

#include <QString>
#include <QStringList>
#include <functional>

#include "analysis/eventtrigger/worker.h"
#include "platform/job_thread.h"

namespace qelora::eventtrigger {

struct WriteOutcome {
  enum class Kind { kWritten, kNotCreated, kNotClosed };

  Kind kind = Kind::kWritten;
  QString path = {};
};

/// Writes the event files of one measurement. See docs/formats/event-files.md.
struct CWriterDTU {
  Band band = {};
  float rate_hz = 1;
  QStringList names = {};
  QStringList units = {};

  QString Text(const EventSamples& samples) const;
  /// Into the result folder, under a name that no file has. A file that could not be written whole is removed.
  WriteOutcome Write(const EventSamples& samples) const;
};

/// Writes event files one after the other, so that the detector never waits for the disk.
class CThreadDTU {
 public:
  /// `report` is called on the writing thread.
  explicit CThreadDTU(std::function<void(const WriteOutcome&)> report) : report_(std::move(report)) {}

  /// May be called from any thread.
  void Add(const CWriterDTU& writer, std::vector<EventSamples> files);
  void WaitUntilDone() { thread_.WaitUntilDone(); }

 private:
  const std::function<void(const WriteOutcome&)> report_;
  platform::JobThread thread_;
};

}  // namespace qelora::eventtrigger
