#include "server/acqserver/lock_watch.h"

#include <QFileInfo>

#include "platform/waiting.h"
#include "platform/window.h"
#include "server/acqserver/journal.h"

namespace qelora::acqserver {
namespace {

constexpr std::chrono::seconds kLongestHold{5};
constexpr std::chrono::milliseconds kLookPeriod{100};

QString ProgramOfThread(int thread) {
  const QString path = QFile::symLinkTarget(QString("/proc/%1/exe").arg(thread));
  return path.isEmpty() ? QString("поток %1").arg(thread) : QFileInfo(path).fileName() + ".exe";
}

}  // namespace

LockWatch::LockWatch(const SharedState& state, std::uint32_t server_window)
    : ledger_(state.ledger()),
      server_window_(server_window),
      thread_([this](const std::stop_token& stop) { Run(stop); }) {}

void LockWatch::Run(const std::stop_token& stop) {
  while (platform::SleepUnlessStopped(kLookPeriod, stop)) {
    bool is_held_up = Look(ledger_.table_mutex, tables_);
    for (int slot = kFirstClientSlot; slot < kClientSlots; ++slot) {
      is_held_up |= Look(ledger_.holdings[slot].mutex, slots_[slot]);
    }
    ledger_.held_up_server = is_held_up ? server_window_ : platform::kNoWindow;
  }
}

bool LockWatch::Look(const platform::RobustMutex& mutex, Hold& hold) {
  const auto now = std::chrono::steady_clock::now();
  if (const int thread = mutex.Holder(); thread != hold.thread) hold = {thread, now};
  if (hold.thread == 0 || hold.is_reported || now - hold.since < kLongestHold) return hold.is_reported;
  if (QFileInfo::exists(QString("/proc/self/task/%1").arg(hold.thread))) return false;
  JournalError(QString("acqserver: %1 держит блокировку %2 с и, возможно, приостановлена; изменения каналов ждут её")
                   .arg(ProgramOfThread(hold.thread))
                   .arg(kLongestHold.count()));
  return hold.is_reported = true;
}

}  // namespace qelora::acqserver
