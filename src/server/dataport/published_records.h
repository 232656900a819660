#pragma once

#include <QString>
#include <mutex>

#include "server/dataport/connection.h"

namespace qelora::dataport {

class CDataportCtrl;

inline constexpr char kVirtualChannelText[] = "Виртуальный канал";

/// What a publisher says of its channel, but for the name.
struct Description {
  QString unit;
  float rate_hz;
  float max_level;
  float min_level;
  float reference;
};

Description DescriptionOfChannel(const CDataportCtrl& control, int channel);

/// Waits until the server has brought the list in line with the records. Not under a lock.
bool AwaitListing(const Connection& connection);

/// The record of one of the connection's channels, or null. Without the slot's lock the server may move it.
server::VirtChanS* FindPublished(const Connection& connection, int number);

/// The records of one connection's published channels. Holds the slot's lock while it lives. Whoever counts free
/// records, inserts or removes takes the table lock first.
class PublishedRecords {
 public:
  explicit PublishedRecords(const Connection& connection, bool keeps_identities = false);

  /// False when the lock could not be had. Nothing else may be called then.
  explicit operator bool() const { return static_cast<bool>(lock_); }

  int Count() const;
  int CountFree() const;
  /// Null when the connection has no channel of that number.
  server::VirtChanS* Find(int number) const;
  bool IsListed(const server::VirtChanS& record) const { return connection_.IsListed(record.list_index); }

  /// Creates as many of `quantity` channels as fit, numbered from `first`; the later ones move up by `quantity`.
  void Insert(int first, int quantity, const Description& description);
  /// Frees `quantity` channels from number `first` on; the later ones move down.
  void Remove(int first, int quantity);
  /// False, and nothing changes, unless `order` names each of its first channels once.
  bool Reorder(std::span<const int> order);

  // These change the record and, when it is listed, its entry of the list.

  /// Also resets the group name and the kind. Tells whether the name or the description changed.
  bool Describe(server::VirtChanS& record, const QString& name, const Description& description);
  void SetKind(server::VirtChanS& record, server::ChannelKind kind);
  void SetId(server::VirtChanS& record, std::int32_t id);

 private:
  int CountOwnedBy(platform::WindowId owner) const;
  void Renumber(int first, int shift);
  void CopyToList(const server::VirtChanS& record);

  const bool keeps_identities_;  ///< See `Options`.
  const Connection& connection_;
  server::ServerInfoS& info_;
  SlotLock lock_;
};

}  // namespace qelora::dataport
