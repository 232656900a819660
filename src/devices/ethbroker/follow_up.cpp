#include "devices/ethbroker/follow_up.h"

#include "platform/program.h"
#include "platform/waiting.h"
#include "server/pathctl/suite_files.h"

namespace qelora::ethbroker {

void FollowUp::Work(const std::stop_token& stop) {
  constexpr std::chrono::milliseconds kRequestPeriod{2000};
  constexpr std::chrono::milliseconds kEndPeriod{20};
  while (platform::SleepUnlessStopped(kRequestPeriod, stop)) {
    if (!is_requested_.exchange(false)) continue;
    for (const char* name : {"fwloader.exe", "SyncFromAutolog.exe"}) {
      const std::optional<qint64> process = platform::StartDetached(pathctl::InstalledProgram(name));
      while (process && platform::IsProcessRunning(*process)) {
        if (!platform::SleepUnlessStopped(kEndPeriod, stop)) return;
      }
    }
  }
}

}  // namespace qelora::ethbroker
