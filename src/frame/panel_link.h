#pragma once

#include <QByteArray>
#include <QObject>
#include <QTimer>
#include <QWidget>
#include <cstdint>
#include <optional>

#include "platform/window.h"

namespace qelora::frame {

// The launcher panel's messages. See docs/formats/panel-protocol.md.
inline constexpr std::uint32_t WM_PANEL_ATTACH = platform::WM_USER + 100;
inline constexpr std::uint32_t WM_PANEL_WINDOW = platform::WM_USER + 101;
inline constexpr std::uint32_t WM_PANEL_GETSETTINGS = platform::WM_USER + 102;
inline constexpr std::uint32_t WM_PANEL_ERROR = platform::WM_USER + 113;
inline constexpr std::uint32_t WM_PANEL_WARNING = platform::WM_USER + 114;
inline constexpr std::uint32_t WM_PANEL_PROGRAM_CLOSED = platform::WM_USER + 151;
inline constexpr std::uint32_t WM_PANEL_ALIVE = platform::WM_USER + 400;
inline constexpr std::uint32_t WM_PANEL_WATCH = platform::WM_USER + 402;
inline constexpr std::uint32_t WM_FRAME_COMMAND = platform::WM_USER + 502;
inline constexpr std::uint32_t WM_FRAME_COMMAND_2 = platform::WM_USER + 503;

/// The title by which a panel that has not attached itself is found.
inline constexpr char kPanelTitle[] = "QelPanel";

/// What `WM_PANEL_WINDOW` tells of a window.
enum class WindowState { kClosed = 0, kOpened = 1, kResized = 2 };

/// A program's main window as other processes know it, and its link to the launcher panel. It answers WM_CLOSE,
/// `WM_PANEL_ATTACH` and `WM_PANEL_WATCH` itself. `CDialog_QEL` has one; any other main window may make its own.
class PanelLink : public QObject {
  Q_OBJECT

 public:
  /// The widget becomes the parent. `other_messages` gets all that the link does not answer.
  explicit PanelLink(QWidget* main_widget, platform::Window::Handler other_messages = {});

  platform::WindowId OwnWindow() const { return window_.Id(); }

  /// From now on the registered message of this name brings the widget forward.
  void AnswerActivation(const QString& instance_name);

  /// Takes that window for the panel, unless one is attached.
  void AdoptPanel(platform::WindowId window);

  /// Sends a settings block and returns the panel's answer; empty when none is attached.
  std::optional<std::int64_t> SendSettings(int copy_data_code, const QByteArray& block) const;
  /// Tells the user that the panel asked for the settings without attaching itself. It does not wait.
  void ComplainOfMissingPanel() const;

  /// Tells an attached panel about the main widget or any other window of the program.
  void NotifyPanelWindow(QWidget* widget, WindowState state) const;
  void NotifyProgramClosed() const;
  /// Posts `WM_PANEL_ERROR` or `WM_PANEL_WARNING`, also to a panel that has not attached itself.
  void NotifyProblem(std::uint32_t message) const;

 private:
  std::int64_t OnMessage(const platform::Message& message);
  platform::WindowId WindowOf(QWidget* widget) const;
  void BringForward() const;

  QWidget* main_widget_;
  platform::Window::Handler other_messages_;
  platform::Window window_;
  platform::WindowId panel_ = platform::kNoWindow;  ///< Until a panel has attached itself.
  std::optional<std::uint32_t> activation_message_;
  QTimer alive_;
};

}  // namespace qelora::frame
