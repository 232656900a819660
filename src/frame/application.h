#pragma once

#include <QApplication>
#include <QPointer>
#include <QTranslator>
#include <functional>
#include <memory>
#include <optional>

#include "frame/emergency_key_guard.h"
#include "frame/entry_guard.h"
#include "frame/plain_texts.h"
#include "frame/wheel_guard.h"
#include "platform/close_request.h"
#include "platform/named_mutex.h"

namespace qelora::frame {

class CDialog_QEL;
class HelpWindow;

struct WindowRules {
  bool starts_hidden = false;
  /// False for a program that runs on without its window; SIGTERM still ends it.
  bool closing_ends_program = true;
};

/// The application object of every program with a window: Qt's own texts in Russian, the suite's style, the program's
/// icon, texts without markup, F1 for its help page, and SIGTERM as a request to close.
class Application : public QApplication {
  Q_OBJECT

 public:
  Application(int& argc, char** argv);

  /// For a program that runs only once. False when another copy holds the name: that one has been brought forward, and
  /// the caller ends.
  [[nodiscard]] bool ClaimSingleInstance(const QString& name);

  /// Shows the window and runs until it is closed. Returns the exit code.
  int Run(QWidget& main_widget) { return Run(main_widget, {}); }
  int Run(QWidget& main_widget, const WindowRules& rules);
  /// The same for an instrument, from its making to its end, after which the user is told what failed while it closed.
  /// One that cannot have the server's shared block ends at once, with the reason in the journal.
  int RunNew(const std::function<std::unique_ptr<CDialog_QEL>()>& make_dialog);

  /// Whether a signal has ended the program, as at the end of the desktop's session. Then nobody answers a box.
  bool IsEndedFromOutside() const { return close_requested_; }

 signals:
  /// The help page exists, but cannot be read.
  void HelpFailed();

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  /// Between its `FinishInit` and its `Shutdown`. As an overload it also keeps an instrument from passing for a widget.
  int Run(CDialog_QEL& dialog);
  void CloseMainWidget();
  void OpenHelp();

  platform::CloseRequest close_request_;
  QTranslator translator_;
  PlainTexts plain_texts_;
  WheelGuard wheel_guard_;
  EntryGuard entry_guard_;
  EmergencyKeyGuard emergency_key_guard_;
  QString instance_name_;
  std::optional<platform::NamedMutex> instance_mutex_;
  QWidget* main_widget_ = nullptr;
  QPointer<HelpWindow> help_;
  bool closing_ends_program_ = true;
  bool close_requested_ = false;
};

/// The whole `main` of an instrument. `single_instance` is the name of a program that runs only once.
template <typename Dialog>
int RunInstrument(int argc, char** argv, const char* single_instance = nullptr) {
  Application application(argc, argv);
  if (single_instance && !application.ClaimSingleInstance(single_instance)) return 0;
  return application.RunNew([] { return std::make_unique<Dialog>(); });
}

}  // namespace qelora::frame
