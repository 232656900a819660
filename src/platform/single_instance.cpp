#include "platform/single_instance.h"

namespace qelora::platform {

WindowId ActivateRunningInstance(std::uint32_t message) {
  constexpr std::chrono::milliseconds kPatience{200};
  WindowId first = kNoWindow;
  for (const WindowInfo& window : EnumWindows()) {
    const bool answers = SendMessage(window.id, {message}, kPatience) == std::int64_t{message};
    if (answers && first == kNoWindow) first = window.id;
  }
  return first;
}

std::optional<NamedMutex> ClaimSingleInstance(const QString& name) {
  std::optional<NamedMutex> instance = NamedMutex::TryLock(name);
  if (!instance) ActivateRunningInstance(RegisterWindowMessage(name));
  return instance;
}

}  // namespace qelora::platform
