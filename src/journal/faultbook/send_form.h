#pragma once

#include <QDialog>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <array>
#include <optional>
#include <thread>

#include "journal/faultbook/contact.h"
#include "journal/faultbook/mail/mail_error.h"
#include "journal/faultbook/report_data.h"
#include "platform/window.h"

namespace qelora::faultbook {

/// The program's single-instance mutex, and the message by which a second start brings the send form forward.
inline constexpr char kInstanceName[] = "QelEventReport";

/// Asks the send form to have the journal exported again.
inline constexpr std::uint32_t WM_EXPORT_JOURNAL = platform::WM_USER + 2;

/// The send form: takes the user's words and business card, previews the report and mails it.
class CFaultbookDlg : public QDialog {
  Q_OBJECT

 public:
  CFaultbookDlg(ReportData data, const QString& problem, QWidget* parent = nullptr);

  /// Cancels a send that is under way.
  void done(int result) override;

 signals:
  void ExportRequested();

 protected:
  /// Saves the business card, which Esc does not.
  void closeEvent(QCloseEvent* event) override;

 private:
  QWidget* NewBusinessCard();
  void LayOut();
  Contact EnteredContact() const;
  void Preview();
  void AskForConsent();
  void StartSending();
  void ShowOutcome(std::optional<MailError> error);
  void EnableButtons(bool enabled);

  const ReportData data_;
  std::array<QLineEdit*, kContactLabels.size()> contact_edits_{};
  QPlainTextEdit* problem_;
  QPushButton* send_;
  QPushButton* preview_;
  QProgressBar* progress_;
  std::jthread worker_;  ///< Last, so that it ends before anything that it uses.
};

}  // namespace qelora::faultbook
