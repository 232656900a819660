#pragma once

#include <QString>
#include <functional>
#include <optional>
#include <stop_token>
#include <variant>
#include <vector>

#include "platform/network.h"
#include "viewer/recbrowse/archive/protocol.h"
#include "viewer/recbrowse/archive/server_list.h"

namespace qelora::recbrowse {

inline constexpr int kOperationOver = 100;

struct OperationStatus {
  QString text;
  int percent = 0;  ///< `kOperationOver` in the last report of an operation that has not failed.
};

/// The last report of an operation that has failed.
struct OperationError {
  QString text;
  bool request_sent = true;
};

using OperationReport = std::variant<OperationStatus, OperationError, InfoReply, ParamsReply, DataReply>;

/// One request to a server and its replies, on the receive thread. A stop ends every wait at once, and the reports.
class Conversation {
 public:
  /// `connection` is taken if it leads to the server and is alive. After a whole transfer it holds the one used.
  Conversation(ArchiveServer server, std::optional<platform::TcpSocket>& connection,
               std::function<void(OperationReport)> report, std::stop_token stop);

  void RequestServerInfo(int server_index);
  void RequestSignal(const SignalDescriptor& request);

 private:
  /// Each returns 0 or the system's error number.
  int ConnectToServer();
  int SendRequest(const QByteArray& request);

  /// Empty at the deadline, after a stop, and after a failure, which is reported.
  std::optional<Reply> NextReply(platform::Deadline deadline);
  /// Each returns whether more is to come.
  bool TakeParameters(ParamsReply reply);
  bool TakeBlock(DataReply reply);

  void Report(OperationReport report);
  void Fail(int error);

  const ArchiveServer server_;
  std::optional<platform::TcpSocket>& kept_connection_;
  const std::function<void(OperationReport)> report_;
  const std::stop_token stop_;
  std::optional<platform::TcpSocket> socket_;
  ReplyStream replies_;
  std::vector<char> scratch_ = std::vector<char>(65536);
  std::int64_t expected_samples_ = 0;
  std::int64_t received_samples_ = 0;
  bool failed_ = false;
};

}  // namespace qelora::recbrowse
