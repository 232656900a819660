#pragma once

#include <QHash>
#include <future>
#include <memory>
#include <mutex>
#include <thread>

#include "gateways/opcgate/read_groups.h"
#include "gateways/opcgate/reader.h"
#include "gateways/opcgate/ua/address_space.h"
#include "platform/serial/serial_line.h"

namespace qelora::opcgate {

/// What becomes of a connection whose port is missing or taken.
enum class MissingPort { kFails, kIsAwaited };

/// A node's connection: it owns the serial port, and keeps asking the slave for the tags' values, one request at a
/// time.
class Poller {
 public:
  /// Null when the port cannot be opened and set up, unless it is awaited.
  static std::unique_ptr<Poller> Open(const NodeSettings& node, ua::AddressSpace& space, MissingPort missing_port);
  ~Poller();

  /// False while the port is awaited.
  bool HasPort() const { return has_port_; }

  /// When it returns, no tag of the list before is written any more.
  void SetTags(std::span<const PolledTag> tags);

 private:
  using Groups = std::shared_ptr<const std::vector<ReadGroup>>;

  Poller(const NodeSettings& node, ua::AddressSpace& space);

  void Work(const std::stop_token& stop, std::promise<void> tried);
  std::unique_ptr<platform::SerialLine> OpenLine(const std::stop_token& stop) const;
  /// Whether it may have its port: of several nodes with the same one that is the first.
  bool IsFirstAtPort() const;
  Groups PresentGroups() const;
  void Poll(Reader& reader, const ReadGroup& group, const Groups& plan, const std::stop_token& stop);
  void Publish(const ReadGroup& group, const formats::ModbusTransfer& reply, const Groups& plan);
  /// Of the slave, or for want of a port.
  void ShowSilence();
  /// To be called with the mutex held.
  void ShowFailures();

  const NodeSettings node_;
  ua::AddressSpace& space_;
  mutable std::mutex mutex_;
  Groups groups_ = std::make_shared<std::vector<ReadGroup>>();
  /// Failed requests in a row, by the tag's path.
  QHash<QString, int> failures_;
  /// The same for the slave, whatever they asked for.
  int unanswered_ = 0;
  std::atomic<bool> has_port_ = false;
  std::jthread thread_;
};

}  // namespace qelora::opcgate
