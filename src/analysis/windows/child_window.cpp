#include "analysis/windows/child_window.h"

namespace qelora::analysis {

QString ChildWindow::Caption(const QString& subject) const {
  const QString pattern = context_.analyser == Analyser::kCrossspec ? "%1 - %2-%3" : "%1 - %2 - %3";
  return pattern.arg(info().title, subject, info().channel_title);
}

void ChildWindow::OnOpening() {
  Reset();
  Retitle();
}

}  // namespace qelora::analysis
