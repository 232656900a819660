#pragma once

#include <memory>
#include <vector>

#include "recording/sigsweep/client.h"
#include "recording/sigsweep/forwarder.h"
#include "recording/sigsweep/preview.h"

namespace qelora::sigsweep {

/// Carries out the clients' commands, one after the other. The previews outlast a connection: a forwarding scanner
/// makes a new one for each command.
class Dispatcher {
 public:
  Dispatcher(QString list_path, Forwarder& forwarder, ServerEvents& events)
      : list_path_(std::move(list_path)), forwarder_(forwarder), events_(events) {}

  void DispatchScannerCommand(const std::shared_ptr<Client>& client, const QString& command);

 private:
  void StartPreview(Client& client, const QString& marked_folder);
  void SendNextPreview(Client& client);
  void SendSignalAsFloat(Client& client, const QString& path);
  void SendNamedFile(Client& client, const QString& path);

  /// Takes the mark of a new folder from one folder, or from all when `folder` is empty.
  void Unmark(const QString& folder);

  const QString list_path_;
  Forwarder& forwarder_;
  ServerEvents& events_;
  std::vector<Preview> previews_;
  std::size_t next_index_ = 0;  ///< 0 while no preview is in progress.
};

}  // namespace qelora::sigsweep
