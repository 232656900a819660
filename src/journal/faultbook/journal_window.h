#pragma once

#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "journal/faultbook/journal_list.h"
#include "journal/faultbook/journal_page.h"
#include "server/logviewctl/logviewctl.h"

namespace qelora::faultbook {

/// The main window: exports the journal and shows it page by page.
class CFileReportDialog : public QDialog {
  Q_OBJECT

 public:
  CFileReportDialog();

  /// Shows the first page of another export file.
  void OpenJournal(const QString& path);

 protected:
  void keyPressEvent(QKeyEvent* event) override;
  void closeEvent(QCloseEvent* event) override;

 private:
  void LayOut();
  void SetJournalPath(const QString& path);
  void ChooseJournal();
  void Refresh();
  /// Shows the pager's page of the file, and gathers the rest of the report anew.
  void LoadJournal();
  void ShowLoadFailure();
  void EnablePageButtons();
  void TurnPage(int pages);
  void EditPageSize(const QString& text);
  void ApplyPageSize();
  void OpenSendForm();

  logviewctl::CLogviewctlCtrl journal_;
  QString export_path_;
  QString path_;
  Pager pager_;
  ReportData report_data_;
  QString problem_;  ///< What the send form offers as the problem text.

  JournalList* list_;
  QPushButton* send_;
  QLabel* total_;
  QLabel* range_;
  QPushButton* previous_;
  QPushButton* next_;
  QLineEdit* page_size_;
  std::int64_t page_size_before_typing_;
};

}  // namespace qelora::faultbook
