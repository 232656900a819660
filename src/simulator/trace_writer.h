#pragma once

#include <QByteArrayView>
#include <QString>
#include <array>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <thread>

#include "platform/file_descriptor.h"
#include "simulator/port_levels.h"

namespace qelora::simulator {

/// The record of a module's true voltages, in the four files that docs/formats/rig.md describes. A thread of its own
/// writes them, so no call waits for the disk. When that fails or falls behind, the trace ends with a journal line.
/// One thread at a time may call; moments are those of the monotonic clock.
class TraceWriter {
 public:
  static constexpr std::size_t kMostPendingBytes = 64 << 20;

  /// Begins the files anew.
  explicit TraceWriter(QString path, std::size_t most_pending_bytes = kMostPendingBytes);

  /// The frames that follow belong to a new run of the converters.
  void BeginRun(double adc_rate_hz, double dac_rate_hz, std::chrono::nanoseconds start);
  void AddInputs(std::span<const float> volts, std::int64_t frames);
  void AddOutputs(std::span<const float> volts, std::int64_t frames);
  void AddPortChange(const PortLevels& port, std::chrono::nanoseconds moment);

 private:
  /// In the order of writing, so that a reader who finds a frame also finds the line of its run.
  enum File { kRuns, kPort, kInputs, kOutputs, kFiles };
  using Pieces = std::array<std::string, kFiles>;

  void Add(File file, QByteArrayView bytes);
  void KeepWriting(const std::stop_token& stop);
  /// Returns why the trace must end, if it must.
  std::optional<QString> WritePending(Pieces& pieces);

  const QString path_;
  const std::size_t most_pending_bytes_;
  std::array<platform::FileDescriptor, kFiles> files_;
  std::int64_t input_frames_ = 0;
  std::int64_t output_frames_ = 0;

  std::mutex mutex_;
  Pieces pending_;
  std::size_t unwritten_bytes_ = 0;  ///< With those that are being written.
  std::optional<QString> failure_;
  std::jthread thread_;
};

}  // namespace qelora::simulator
