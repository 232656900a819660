#pragma once

#include <QDialog>
#include <cstdint>
#include <vector>

#include "frame/panel_link.h"

namespace qelora::net {

// What a second start sends to the running copy of either program.
inline constexpr std::uint32_t WM_LINK_QUIT = platform::WM_USER + 54;
inline constexpr std::uint32_t WM_LINK_HIDE = platform::WM_USER + 56;

/// A second start finds the running copy by its title.
struct LinkProgram {
  const char* instance_name;
  const char* title;
  const char* settings_file;
};

/// What both programs take from their command line.
struct StartOptions {
  bool hidden = false;
  bool quit = false;
  bool uses_settings_file = true;  ///< False when the whole line is "-z".
};

/// An argument after its "/" or "-", in lower case; empty for a plain one.
std::optional<QString> SwitchOf(const QString& argument);
StartOptions ParseStartOptions(const QStringList& arguments);

/// Ends the running copy; or else shows or hides it, and sends it the messages. Does nothing when it has no window.
void ForwardToRunningCopy(const LinkProgram& program, const StartOptions& options,
                          const std::vector<platform::Message>& messages);

/// The main window of either program: it answers the panel and second starts, and Escape does not close it.
class LinkDialog : public QDialog {
  Q_OBJECT

 public:
  void reject() override {}

 protected:
  LinkDialog(const LinkProgram& program, const StartOptions& options);

  virtual QByteArray SettingsForPanel(std::int32_t panel_word) = 0;
  virtual void TakeFromPanel(const QByteArray& block) = 0;
  /// All other messages.
  virtual std::int64_t OnMessage(const platform::Message& message) = 0;

  platform::WindowId OwnWindow() const { return link_->OwnWindow(); }
  /// Empty when the file is missing or longer, or the program was told to use none.
  QByteArray ReadSettingsFile(qint64 most_bytes) const;
  /// Empty when the program was told to use none.
  const QString& SettingsPath() const { return settings_path_; }
  /// Hides the window and tells the panel. Returns what the user must still be told: a failed save of the settings,
  /// when it was the user who closed.
  QString Leave(bool has_saved);
  /// Ends the event loop, also before it runs. Nobody need be there.
  void Quit();
  /// The same at the wish of the user.
  void CloseForUser();

  void closeEvent(QCloseEvent* event) override;

 private:
  std::int64_t Dispatch(const platform::Message& message);

  const QString settings_path_;
  bool closed_by_user_ = false;
  frame::PanelLink* link_ = nullptr;
};

/// Whether a settings block begins with this program's name.
bool HasOwnIdentity(const QByteArray& block);

}  // namespace qelora::net
