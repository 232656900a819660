#pragma once

#include <sys/un.h>

#include <memory>
#include <mutex>
#include <vector>

#include "platform/named_mapping.h"
#include "platform/open_folder.h"
#include "platform/window.h"

namespace qelora::platform {

/// The installation's windows: a shared mapping with a row for each. A window holds two locks on the mapping's file,
/// one for its row and one for its id, so the kernel itself keeps track of which are alive.
class WindowTable {
 public:
  /// The table of the installation that the environment names; null when it has no runtime folder.
  static std::shared_ptr<WindowTable> Current();

  WindowTable(NamedMapping mapping, const QString& folder);
  ~WindowTable();

  bool IsAlive(WindowId window) const;
  std::vector<WindowInfo> List() const;
  sockaddr_un AddressOf(WindowId window) const;

 private:
  friend class WindowEntry;
  struct Row;
  struct Layout;

  FileDescriptor OpenFile() const;
  void Clear(Row& row) const;
  void ClearRowsOfTheDead() const;

  NamedMapping mapping_;
  Layout& layout_;
  OpenFolder folder_;
  FileDescriptor probe_;
  mutable std::mutex rows_mutex_;
};

/// One window's place in the table.
class WindowEntry {
 public:
  /// Takes a row and a new id. Null when the table is full or missing.
  static std::unique_ptr<WindowEntry> Claim();

  WindowEntry(std::shared_ptr<WindowTable> table, FileDescriptor locks, int row);
  ~WindowEntry();

  WindowId Id() const { return id_; }
  sockaddr_un Address() const { return table_->AddressOf(id_); }
  void SetTitle(const QString& title);
  void SetParent(WindowId parent);

  /// From here on the window is alive for others.
  void Publish();

 private:
  WindowTable::Row& OwnRow() const;

  std::shared_ptr<WindowTable> table_;
  FileDescriptor locks_;
  int row_;
  WindowId id_;
};

}  // namespace qelora::platform
