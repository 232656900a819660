#pragma once

#include <QString>

#include "server/pathctl/pathctl.h"

namespace qelora::pathctl {

/// The path of a file in the folder of settings.
inline QString ConfigPath(const QString& name) {
  return CPathctlCtrl::Pathctl(kDirConfig) + name;
}

/// The path of one of the suite's programs.
inline QString InstalledProgram(const QString& name) {
  return CPathctlCtrl::Pathctl(kInstallLocation) + name;
}

}  // namespace qelora::pathctl
