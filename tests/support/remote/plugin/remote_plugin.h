#pragma once

#include <QGenericPlugin>

namespace qelora::test {

/// Qt loads this into any program with windows that is started while a `RemoteWindow` is being made. It takes that
/// object's requests on a local socket, one JSON array a line, and answers each with an array: of one text when it has
/// done it, and empty when the user could not have done it now.
class RemotePlugin : public QGenericPlugin {
  Q_OBJECT
  Q_PLUGIN_METADATA(IID QGenericPluginFactoryInterface_iid FILE "remote_plugin.json")

 public:
  QObject* create(const QString& name, const QString& arguments) override;
};

}  // namespace qelora::test
