#pragma once

#include <QMainWindow>
#include <QMdiArea>
#include <QPrinter>
#include <memory>
#include <vector>

#include "viewer/recbrowse/archive/import_request.h"
#include "viewer/recbrowse/view/results_view.h"

namespace qelora::recbrowse {

/// The main window, with a child window for each view of a document. Its commands are actions that have names.
class CMainFrame : public QMainWindow {
  Q_OBJECT

 public:
  CMainFrame();
  ~CMainFrame() override;

  CRecbrowseView& NewDocument();
  /// A file that is open already is brought forward, and read again if it has changed. Null, and the user is told, when
  /// it cannot be read.
  CRecbrowseView* OpenDocument(const QString& path);

  /// Null when no document is open.
  CRecbrowseView* ActiveView() const;
  /// In the order of their making.
  std::vector<CRecbrowseView*> Views() const;

 protected:
  void closeEvent(QCloseEvent* event) override;
  void dragEnterEvent(QDragEnterEvent* event) override;
  void dropEvent(QDropEvent* event) override;
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  // main_frame_commands.cpp
  void AddCommands();
  QToolBar* AddToolBar();
  QAction* Command(const char* name) const;
  void FillMenu(QWidget& menu, std::initializer_list<const char*> names) const;
  void FillFileMenu();
  void UpdateCommands();

  CRecbrowseView& AddView(std::shared_ptr<CRecbrowseDoc> document);
  std::vector<CRecbrowseView*> ViewsOf(const CRecbrowseDoc& document) const;
  void UpdateTitles();
  void CloseDocument(const CRecbrowseDoc& document);
  bool MayDiscardAll();
  void ArrangeIcons();

  void Import();
  void ShowTransfer(ArchiveLink& link);
  void OnTransferFinished(const CRecbrowseDoc& document, const QString& error, bool abandoned);

  QPrinter& Printer();
  void Print();
  void Preview();

  QMdiArea* area_ = new QMdiArea;
  QMenu* file_menu_ = nullptr;
  QList<QAction*> document_menus_;
  NetworkDataModule archive_;
  std::vector<AveragingInterval> intervals_ = StandardIntervals();
  std::unique_ptr<QPrinter> printer_;  ///< Made at its first use: looking for printers takes time.
  int new_documents_ = 0;
};

}  // namespace qelora::recbrowse
