#include "server/qxhost/sleep_watcher.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>

namespace qelora::qxhost {
namespace {

constexpr char kLogind[] = "org.freedesktop.login1";
constexpr char kLogindPath[] = "/org/freedesktop/login1";
constexpr char kLogindManager[] = "org.freedesktop.login1.Manager";

/// Else a desktop sends a computer to sleep that measures with nobody at it. Holds until this process ends.
void AskDesktopToStayAwake() {
  constexpr uint kSuspend = 4;
  constexpr char kReason[] = "Qelora: идут измерения";
  QDBusMessage request = QDBusMessage::createMethodCall(
      "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Inhibit", "Inhibit");
  request.setArguments({"", kSuspend, QVariantMap{{"reason", kReason}}});
  QDBusConnection::sessionBus().send(request);

  // GNOME heeds the portal only for programs that were started from its menu.
  constexpr uint kNoWindow = 0;
  request = QDBusMessage::createMethodCall("org.gnome.SessionManager", "/org/gnome/SessionManager",
                                           "org.gnome.SessionManager", "Inhibit");
  request.setArguments({"qelora", kNoWindow, kReason, kSuspend});
  request.setAutoStartService(false);
  QDBusConnection::sessionBus().send(request);
}

}  // namespace

SleepWatcher::SleepWatcher(std::function<void(bool)> listener) : listener_(std::move(listener)) {
  AskDesktopToStayAwake();
  QDBusConnection bus = QDBusConnection::systemBus();
  if (bus.connect(kLogind, kLogindPath, kLogindManager, "PrepareForSleep", this, SLOT(PrepareForSleep(bool)))) {
    TakeDelayLock();
  }
}

void SleepWatcher::PrepareForSleep(bool falls_asleep) {
  listener_(falls_asleep);
  delay_lock_ = {};
  if (!falls_asleep) TakeDelayLock();
}

void SleepWatcher::TakeDelayLock() {
  QDBusMessage request = QDBusMessage::createMethodCall(kLogind, kLogindPath, kLogindManager, "Inhibit");
  request.setArguments({"sleep", "Qelora", "Остановка измерительных модулей", "delay"});
  auto* const call = new QDBusPendingCallWatcher(QDBusConnection::systemBus().asyncCall(request), this);
  connect(call, &QDBusPendingCallWatcher::finished, this, [this, call] {
    if (const QDBusPendingReply<QDBusUnixFileDescriptor> reply = *call; reply.isValid()) delay_lock_ = reply.value();
    call->deleteLater();
  });
}

}  // namespace qelora::qxhost
