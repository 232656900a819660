#pragma once

#include <QToolBar>

namespace qelora::devhub {

/// The main window's buttons, and at its right end the sign that a save is coming.
class CMainToolBar : public QToolBar {
 public:
  struct Commands {
    QAction* save;
    QAction* sensors;
    QAction* switch_view;
    QAction* properties;
    QAction* refresh;
    QAction* help;
  };

  /// The buttons trigger the commands, which stay available while a button is hidden.
  void AddButtons(const Commands& commands);

  void ShowSaveButton(bool shown);
  void ShowDetailed(bool detailed);
  void ShowBusy(bool busy);

 private:
  QAction* AddButton(QAction* command, const QString& picture, const QString& tool_tip);

  QAction* save_ = nullptr;
  QAction* after_save_ = nullptr;
  QAction* switch_view_ = nullptr;
  QAction* busy_ = nullptr;
};

}  // namespace qelora::devhub
