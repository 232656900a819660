#include "server/acqserver/journal.h"

#include <QStandardPaths>

#include "platform/program.h"

namespace qelora::acqserver {

using logviewctl::CLogviewctlCtrl;
using platform::EventType;

void JournalSuccess(const QString& text) {
  CLogviewctlCtrl::AddMessage(EventType::kSuccess, logviewctl::kInformationEventId, text);
}

void JournalInformation(const QString& text, std::uint32_t event_id) {
  CLogviewctlCtrl::AddMessage(EventType::kInformation, event_id, text);
}

void JournalError(const QString& text) {
  CLogviewctlCtrl::AddMessage(EventType::kError, logviewctl::kErrorEventId, text);
}

void AlertUser(const QString& text) {
  JournalError(text);
  if (qEnvironmentVariableIsEmpty("DISPLAY") && qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY")) return;
  // The server has no widgets of its own.
  const std::pair<const char*, QStringList> boxes[] = {{"zenity", {"--error", "--title=acqserver", "--text", text}},
                                                       {"kdialog", {"--title", "acqserver", "--error", text}}};
  for (const auto& [program, arguments] : boxes) {
    const QString path = QStandardPaths::findExecutable(program);
    if (!path.isEmpty() && platform::StartDetached(path, arguments)) return;
  }
}

}  // namespace qelora::acqserver
