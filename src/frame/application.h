#pragma once

#include <QApplication>
#include <QTranslator>
#include <memory>
#include <optional>

#include "platform/close_request.h"
#include "platform/named_mutex.h"

namespace qelora::frame {

class CDialog_QEL;

/// The application object of every program with a window: Qt's own texts in Russian, the suite's style, the program's
/// icon, F1 for its help page, and SIGTERM as a request to close.
class Application : public QApplication {
  Q_OBJECT

 public:
  Application(int& argc, char** argv);

  /// For a program that runs only once. False when another copy holds the name: that one has been brought forward, and
  /// the caller ends.
  [[nodiscard]] bool ClaimSingleInstance(const QString& name);

  /// Shows the window and runs until it is closed. Returns the exit code.
  int Run(QWidget& main_widget);
  /// The same for an instrument, between its `FinishInit` and its `Shutdown`.
  int Run(CDialog_QEL& dialog);
  /// Tells the user what failed while that instrument closed, if anything did. Call it when the dialog is gone.
  void ShowClosingFailures() const;

 signals:
  /// The help page exists, but no viewer could be started.
  void HelpFailed();

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  void CloseMainWidget();
  void OpenHelp();

  platform::CloseRequest close_request_;
  QTranslator translator_;
  QString instance_name_;
  std::optional<platform::NamedMutex> instance_mutex_;
  QString closing_failures_;
  QWidget* main_widget_ = nullptr;
  bool close_requested_ = false;
};

/// The whole `main` of an instrument. `single_instance` is the name of a program that runs only once.
template <typename Dialog>
int RunInstrument(int argc, char** argv, const char* single_instance = nullptr) {
  Application application(argc, argv);
  if (single_instance && !application.ClaimSingleInstance(single_instance)) return 0;
  const int code = application.Run(*std::make_unique<Dialog>());
  application.ShowClosingFailures();
  return code;
}

}  // namespace qelora::frame
