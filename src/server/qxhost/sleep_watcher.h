#pragma once

#include <QDBusUnixFileDescriptor>
#include <QObject>
#include <functional>

namespace qelora::qxhost {

/// Tells when the computer is about to sleep, which then waits for the listener's return, and when it has woken. It
/// learns that from logind, and is idle on a system without one. While it lives, the desktop sends no unattended
/// computer to sleep.
class SleepWatcher : public QObject {
  Q_OBJECT

 public:
  explicit SleepWatcher(std::function<void(bool falls_asleep)> listener);

 private slots:
  void PrepareForSleep(bool falls_asleep);

 private:
  void TakeDelayLock();

  const std::function<void(bool)> listener_;
  QDBusUnixFileDescriptor delay_lock_;
};

}  // namespace qelora::qxhost
