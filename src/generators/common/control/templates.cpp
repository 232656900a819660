#include "generators/common/control/templates.h"

#include <QFile>

#include "platform/files.h"
#include "server/pathctl/suite_files.h"

namespace qelora::shaker {

QString TemplatePath(const QString& name) {
  return pathctl::CPathctlCtrl::Pathctl(pathctl::kInstallLocation) + "template/" + name;
}

bool CopyTemplate(const QString& name) {
  const QString own = pathctl::ConfigPath(name);
  if (QFile::exists(own)) return true;
  const std::optional<QByteArray> bytes = platform::ReadWholeFile(TemplatePath(name));
  return bytes && platform::ReplaceFile(own, *bytes);
}

bool IsExampleRun() {
  return qgetenv("QELORA_EXAMPLE") == "1";
}

}  // namespace qelora::shaker
