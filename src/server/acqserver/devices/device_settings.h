#pragma once

#include <QByteArray>
#include <QString>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <thread>
#include <tuple>
#include <utility>
#include <vector>

#include "formats/devices_config.h"
#include "server/acqserver/devices/module.h"

namespace qelora::acqserver {

/// devices.cfg as the server last read it.
class DeviceSettings {
 public:
  explicit DeviceSettings(const QString& path);

  /// Whether the file was written, created or removed since `Reload`. A thread of its own looks: a share may take long
  /// to answer.
  bool Changed() const { return is_changed_; }
  /// A damaged file changes nothing, and is journalled: sensitivities must not be lost amid a measurement. Nor does a
  /// share that fails.
  void Reload();

  /// The module's element, or null.
  const formats::DeviceConfig* Find(const Module& module) const;

  /// Gives each module its settings if they differ from those it has. A module of type 12 keeps its own, and is asked
  /// for its sensor instead. A module that was there at the last call keeps its digital lines, which programs drive,
  /// and unless the file was read since its rates, which they set for themselves.
  void ApplySettings(std::span<Module> adc_modules);
  /// Has the lines and rates of the lost ones set again when they are back, however soon.
  void ForgetLost(std::span<const Module> adc_modules);

 private:
  /// Write time in seconds and nanoseconds, size and inode; all zero without a file.
  using Stamp = std::tuple<std::int64_t, std::int64_t, std::int64_t, std::uint64_t>;
  /// Empty when the file's share fails.
  std::optional<Stamp> CurrentStamp() const;
  void Watch(const std::stop_token& stop);

  QByteArray path_;
  std::mutex mutex_;  ///< Held from a look to its outcome, so that no reading passes for a change.
  Stamp stamp_;
  std::atomic<bool> is_changed_ = false;
  std::vector<formats::DeviceConfig> devices_;
  bool is_given_ = false;           ///< Whether `ApplySettings` was called since that was read.
  std::set<std::uint32_t> in_use_;  ///< The modules' instances at the last call of `ApplySettings`.
  std::jthread thread_;
};

}  // namespace qelora::acqserver
