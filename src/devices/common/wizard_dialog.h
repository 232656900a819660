#pragma once

#include <QDialog>
#include <QMessageBox>
#include <functional>

#include "activex/unit/unit.h"
#include "frame/application.h"

class QPushButton;

namespace qelora::devices {

/// What the two connection wizards share: a unit host may run them, and then decides whether they are seen.
class WizardDialog : public QDialog {
 public:
  void setVisible(bool visible) override;

 protected:
  explicit WizardDialog(const QString& title);

  /// Leaves it to `reject`, also while the window is hidden.
  void closeEvent(QCloseEvent* event) override;

  /// Fetches and obeys the host's commands.
  virtual void ServeHost() = 0;
  unit::CDUnit& Unit() { return unit_; }
  bool IsHosted() const { return is_hosted_; }

  /// Enter in an edit box does not press it.
  QPushButton* NewButton(const QString& text, const QString& name, const std::function<void()>& action);

  /// Journals it for a file of the configuration folder. A wizard that is not hosted gets the text for its user too.
  QString FailedSave(const QString& file_name) const;

 private:
  unit::CDUnit unit_;
  const bool is_hosted_ = unit_.Attach();
  bool shown_by_host_ = false;
};

/// The whole `main` of a wizard. A second copy brings the first forward and touches no file.
template <typename Dialog>
int RunWizard(int argc, char** argv, const char* instance_name) {
  frame::Application application(argc, argv);
  if (!application.ClaimSingleInstance(instance_name)) return 0;
  Dialog dialog;
  // A close may only put the window away, so the dialog says itself when it has ended.
  QObject::connect(&dialog, &QDialog::finished, [] { QCoreApplication::exit(0); });
  const int code = application.Run(dialog, {.closing_ends_program = false});
  const QString failure = dialog.Shutdown();
  if (!failure.isEmpty() && !application.IsEndedFromOutside()) {
    QMessageBox::critical(nullptr, dialog.windowTitle(), failure);
  }
  return code;
}

}  // namespace qelora::devices
