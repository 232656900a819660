#include "platform/messaging/window_table.h"

#include <fcntl.h>

#include <QDir>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <string>

#include "platform/file_lock.h"
#include "platform/folders.h"
#include "platform/text.h"

namespace qelora::platform {
namespace {

constexpr char kTableName[] = "windows";
constexpr char kSocketPrefix[] = "window-";
constexpr int kRowCount = 2048;
constexpr WindowId kLargestId = 0x7FFFFFFF;

/// The bytes below this one are left to the locks of the mapping itself.
constexpr std::int64_t kFirstRowByte = 16;

std::int64_t RowByte(int row) {
  return kFirstRowByte + row;
}

std::int64_t IdByte(WindowId window) {
  return RowByte(kRowCount) + window;
}

QString SocketName(WindowId window) {
  return kSocketPrefix + QString::number(window);
}

std::string_view Variable(const char* name) {
  const char* const value = std::getenv(name);
  return value ? value : "";
}

}  // namespace

struct WindowTable::Row {
  std::atomic<WindowId> id;
  std::int32_t process;
  WindowId parent;
  char16_t title[250];
};

struct WindowTable::Layout {
  std::atomic<std::uint32_t> issued_ids;
  std::atomic<int> rows_ever_used;
  Row rows[kRowCount];
};

std::shared_ptr<WindowTable> WindowTable::Current() {
  static std::mutex mutex;
  static std::string home;
  static std::string runtime;
  static std::shared_ptr<WindowTable> table;

  const std::scoped_lock lock(mutex);
  if (table && home == Variable("QELORA_HOME") && runtime == Variable("QELORA_RUNTIME")) return table;
  home = Variable("QELORA_HOME");
  runtime = Variable("QELORA_RUNTIME");

  const QString folder = RuntimeFolder();
  QDir sockets(folder, kSocketPrefix + QString('*'), QDir::Unsorted, QDir::System);
  QStringList left_behind;
  auto mapping = NamedMapping::Open(kTableName, sizeof(Layout), [&](std::span<std::byte> bytes) {
    // Noted before anybody can join: this process may be stopped, and must not take their sockets when it goes on.
    sockets.refresh();
    left_behind = sockets.entryList();
    // Ids go on from the clock, so that they stay ahead of those of an earlier table.
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    reinterpret_cast<Layout*>(bytes.data())->issued_ids = now / std::chrono::milliseconds(1);
  });
  if (mapping && mapping->IsFresh()) {
    for (const QString& name : left_behind) sockets.remove(name);
  }
  table = mapping ? std::make_shared<WindowTable>(std::move(*mapping), folder) : nullptr;
  return table;
}

WindowTable::WindowTable(NamedMapping mapping, const QString& folder)
    : mapping_(std::move(mapping)), layout_(*mapping_.As<Layout>()), folder_(folder), probe_(OpenFile()) {}

WindowTable::~WindowTable() {
  ClearRowsOfTheDead();
}

bool WindowTable::IsAlive(WindowId window) const {
  return window != kNoWindow && IsByteLocked(probe_.Get(), IdByte(window));
}

std::vector<WindowInfo> WindowTable::List() const {
  const std::scoped_lock lock(rows_mutex_);
  std::vector<WindowInfo> windows;
  for (const Row& row : std::span(layout_.rows, layout_.rows_ever_used)) {
    const WindowId id = row.id;
    if (!IsAlive(id)) continue;
    WindowInfo window{id, row.process, row.parent, ReadField(row.title)};
    if (row.id == id) windows.push_back(std::move(window));
  }
  std::ranges::sort(windows, {}, &WindowInfo::id);
  return windows;
}

sockaddr_un WindowTable::AddressOf(WindowId window) const {
  return folder_.SocketAddress(SocketName(window));
}

FileDescriptor WindowTable::OpenFile() const {
  return FileDescriptor(::openat(folder_.Descriptor(), kTableName, O_RDWR | O_CLOEXEC));
}

/// The caller holds the row's lock.
void WindowTable::Clear(Row& row) const {
  if (row.id != kNoWindow) ::unlinkat(folder_.Descriptor(), SocketName(row.id).toLatin1(), 0);
  row.id = kNoWindow;
}

void WindowTable::ClearRowsOfTheDead() const {
  const FileDescriptor locks = OpenFile();
  for (int row = 0; row < layout_.rows_ever_used; ++row) {
    if (layout_.rows[row].id == kNoWindow) continue;
    if (!LockByte(locks.Get(), RowByte(row), LockKind::kExclusive, LockWait::kTry)) continue;
    Clear(layout_.rows[row]);
    UnlockByte(locks.Get(), RowByte(row));
  }
}

std::unique_ptr<WindowEntry> WindowEntry::Claim() {
  std::shared_ptr<WindowTable> table = WindowTable::Current();
  if (!table) return nullptr;
  table->ClearRowsOfTheDead();
  FileDescriptor locks = table->OpenFile();
  for (int row = 0; row < kRowCount; ++row) {
    if (LockByte(locks.Get(), RowByte(row), LockKind::kExclusive, LockWait::kTry)) {
      return std::make_unique<WindowEntry>(std::move(table), std::move(locks), row);
    }
  }
  return nullptr;
}

WindowEntry::WindowEntry(std::shared_ptr<WindowTable> table, FileDescriptor locks, int row)
    : table_(std::move(table)),
      locks_(std::move(locks)),
      row_(row),
      id_(table_->layout_.issued_ids++ % kLargestId + 1) {
  std::atomic<int>& rows_ever_used = table_->layout_.rows_ever_used;
  for (int used = rows_ever_used; used <= row_ && !rows_ever_used.compare_exchange_weak(used, row_ + 1);) {
  }
  const std::scoped_lock lock(table_->rows_mutex_);
  table_->Clear(OwnRow());
  OwnRow().process = ::getpid();
  OwnRow().id = id_;
}

WindowEntry::~WindowEntry() {
  // Closing is not enough while a child between fork and exec shares the open file.
  UnlockByte(locks_.Get(), IdByte(id_));
  table_->Clear(OwnRow());
}

void WindowEntry::SetTitle(const QString& title) {
  const std::scoped_lock lock(table_->rows_mutex_);
  WriteField(OwnRow().title, title);
}

void WindowEntry::SetParent(WindowId parent) {
  const std::scoped_lock lock(table_->rows_mutex_);
  OwnRow().parent = parent;
}

void WindowEntry::Publish() {
  LockByte(locks_.Get(), IdByte(id_), LockKind::kExclusive, LockWait::kTry);
}

WindowTable::Row& WindowEntry::OwnRow() const {
  return table_->layout_.rows[row_];
}

}  // namespace qelora::platform
