#pragma once

#include <QString>
#include <optional>
#include <span>
#include <thread>
#include <vector>

#include "frame/result_queue.h"
#include "viewer/recbrowse/archive/conversation.h"

namespace qelora::recbrowse {

/// Whoever has started an operation. It is called on the thread that made the module. The
/// operation's last call is `ReportError`, or `SetProgress` with `kOperationOver`.
class ProgressCallback {
 public:
  virtual ~ProgressCallback() = default;

  virtual void SetProgress(const OperationStatus& status) = 0;
  virtual void ReportError(const OperationError& error) = 0;
  virtual void OnSignalParameters(const ParamsReply&) {}
  virtual void OnSamples(std::span<const float>) {}
};

/// The client of the archive servers. One operation runs at a time, on a receive thread, so no call waits for a server.
class NetworkDataModule {
 public:
  /// With the servers of the last run.
  NetworkDataModule() : servers_(LoadServerList()) {}

  /// A server's index is its identity.
  const std::vector<ArchiveServer>& ListServers() const { return servers_; }
  /// The index of the server that the text names, known or new. Empty for a text that `ParseServer` refuses.
  std::optional<int> AddServer(const QString& text);

  /// Renews the server's channels, if it answers.
  void RequestServerInfo(int server, ProgressCallback& callback);
  void RequestSignalParameters(int server, const SignalDescriptor& request, ProgressCallback& callback);

  /// Abandons the callback's operation, if one runs: it hears no more. Due before a callback is destroyed.
  void EndOperation(const ProgressCallback& callback);

 private:
  void BeginOperation(int server, ProgressCallback& callback, std::function<void(Conversation&)> talk);
  void StopOperation();
  void Deliver(const OperationReport& report);

  std::vector<ArchiveServer> servers_;
  ProgressCallback* current_ = nullptr;
  std::optional<platform::TcpSocket> connection_;  ///< The receive thread's, while there is one.
  frame::ResultQueue<OperationReport> reports_{frame::Delivery::kEvery, this, &NetworkDataModule::Deliver};
  std::jthread receive_thread_;
};

}  // namespace qelora::recbrowse
