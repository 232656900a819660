#pragma once

#include <QByteArray>
#include <QObject>
#include <QString>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

/// Messages between the programs of an installation. The free functions may be called from any thread.
namespace qelora::platform {

/// Names a window; positive as an int32, and not used again after the window's end.
using WindowId = std::uint32_t;
inline constexpr WindowId kNoWindow = 0;

inline constexpr std::uint32_t WM_CLOSE = 0x0010;
inline constexpr std::uint32_t WM_COPYDATA = 0x004A;
inline constexpr std::uint32_t WM_USER = 0x0400;

inline constexpr qsizetype kMostMessageBytes = 16 << 20;
inline constexpr std::chrono::milliseconds kSendTimeout{5000};

struct Message {
  std::uint32_t id = 0;
  std::int64_t wparam = 0;
  std::int64_t lparam = 0;
  QByteArray data = {};
};

/// WM_COPYDATA: wparam is the sender's window and lparam the block's code (dwData).
Message CopyData(WindowId sender, std::int64_t code, QByteArray data);

/// The number of a message that programs know by name; the same in every process, and above all fixed numbers.
std::uint32_t RegisterWindowMessage(const QString& name);

class Mailbox;
class WindowEntry;

/// An address that receives messages. It needs no widget and no display. The handler runs on the thread that made the
/// window, from its event loop, or from its own `SendMessage` for messages that were sent rather than posted. It may
/// run a nested event loop or destroy the window. Its result goes to a sender.
class Window : public QObject {
  Q_OBJECT

 public:
  using Handler = std::function<std::int64_t(const Message&)>;

  /// Without a parent window it is a top-level one. `Id` is `kNoWindow` when it could not be made.
  explicit Window(const QString& title, Handler handler = {}, WindowId parent_window = kNoWindow);
  ~Window() override;

  WindowId Id() const;
  void SetTitle(const QString& title);
  void SetParentWindow(WindowId parent_window);

 private:
  std::unique_ptr<Mailbox> mailbox_;
  std::unique_ptr<WindowEntry> entry_;
};

struct WindowInfo {
  WindowId id = kNoWindow;
  qint64 process = 0;
  WindowId parent = kNoWindow;
  QString title;
};

/// False as soon as the window or its process has ended. One cheap system call.
bool IsWindow(WindowId window);

/// Empty when there is no such window.
std::optional<WindowInfo> DescribeWindow(WindowId window);

/// All top-level windows, oldest first.
std::vector<WindowInfo> EnumWindows();

/// The oldest top-level window with this title, or `kNoWindow`.
WindowId FindWindow(const QString& title);

/// Queues a message without waiting; those of one thread arrive in order. False when there is no such window, when some
/// thousand messages already wait for it, or when the data exceed what a socket takes at once (about 200 KB).
bool PostMessage(WindowId window, const Message& message);

/// Posts to every top-level window.
void BroadcastMessage(const Message& message);

/// Waits for the handler's result, meanwhile serving what is sent to this thread's own windows. Empty when there is no
/// such window, it ended, or the time ran out; in the last case the message may still be handled later.
std::optional<std::int64_t> SendMessage(WindowId window, const Message& message,
                                        std::chrono::milliseconds timeout = kSendTimeout);

}  // namespace qelora::platform
