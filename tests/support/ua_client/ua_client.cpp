#include "support/ua_client/ua_client.h"

#include <QFileInfo>
#include <stdexcept>

#include "support/home.h"

namespace qelora::test {

bool UaClient::IsInstalled() {
  return qEnvironmentVariableIsSet("CI") || QFileInfo::exists(QELORA_NODE_MODULES "/node-opcua-client");
}

UaClient::UaClient(std::uint16_t port, const QString& options) {
  // It makes itself a certificate in its home.
  static int copies = 0;
  const QString home = ScratchPath(QString("ua_client_%1").arg(++copies));
  process_ = std::make_unique<Process>(
      "/usr/bin/env", QStringList{"HOME=" + home, "XDG_CONFIG_HOME=" + home, ("NODE_PATH=" QELORA_NODE_MODULES), "node",
                                  QELORA_UA_CLIENT});
  const QString result = Run(QString("await connect(%1, %2); return 'connected'").arg(port).arg(options));
  if (result != "connected") throw std::runtime_error("the OPC UA client: " + result.toStdString());
}

QString UaClient::Run(const QString& code) {
  // The library writes remarks of its own to standard output.
  constexpr QLatin1StringView kMark("result: ");
  process_->WriteLine(code.toUtf8().toBase64());
  for (QString line; !(line = process_->ReadLine(2 * kPatience)).isEmpty();) {
    if (line.startsWith(kMark)) return line.sliced(kMark.size()).chopped(1);  // It ends with a dot.
  }
  return "Error: no answer";
}

}  // namespace qelora::test
