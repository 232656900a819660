#pragma once

#include <QDialog>
#include <QLabel>
#include <QMenu>
#include <QMenuBar>
#include <QProgressBar>
#include <QTreeWidget>
#include <set>

#include "gateways/opcgate/monitor.h"

namespace qelora::opcgate {

class COpcgateDlg : public QDialog {
 public:
  /// The server listens where the registry says.
  COpcgateDlg();

  const TagModel& model() const { return model_; }

  /// What Exit, Escape and the window's cross do: it asks about unsaved changes first.
  void reject() override;

 protected:
  bool event(QEvent* event) override;
  void closeEvent(QCloseEvent* event) override;

 private:
  QMenuBar* NewMenuBar();
  void SetUpTree();
  void ShowContextMenu(const QPoint& position);

  void AddNode();
  void AddTags();
  void DeleteItem();
  void Rename(QTreeWidgetItem* row);
  void AddRow(QTreeWidgetItem* parent, const tagTree& item);
  /// Marks the nodes whose port is awaited.
  void ShowPorts();
  QString SelectedPath() const;
  void NoteChange();

  void OpenConfiguration();
  /// False when the file cannot be read.
  bool Load(const QString& path);
  /// False when it was cancelled or failed.
  bool Save();
  bool MayClose();

  void ShowError(const QString& text);
  /// Each kind of failure once, however many items it befell.
  void ShowErrors(const std::set<Result>& failures);

  TagModel model_;
  ItemIcons icons_;
  QTreeWidget* tree_;
  Monitor* monitor_;
  QProgressBar* progress_;
  QLabel* status_;
  QAction* open_ = nullptr;
  QAction* save_ = nullptr;
  QString configuration_path_;
  bool is_modified_ = false;
  QStringList without_port_;  ///< The nodes that are marked.
  QTimer ports_timer_;
};

}  // namespace qelora::opcgate
