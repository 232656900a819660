#include "journal/faultbook/send_form.h"

#include <QFormLayout>

#include "frame/open_path.h"
#include "frame/panel_link.h"
#include "journal/faultbook/controls.h"
#include "journal/faultbook/icons.h"
#include "journal/faultbook/mail/mailer.h"
#include "journal/faultbook/report.h"

namespace qelora::faultbook {

CFaultbookDlg::CFaultbookDlg(ReportData data, const QString& problem, QWidget* parent)
    : QDialog(parent, Qt::Dialog | Qt::WindowMinimizeButtonHint | Qt::WindowCloseButtonHint),
      data_(std::move(data)),
      problem_(new QPlainTextEdit(problem)),
      send_(NewSendButton()),
      preview_(NewButton("preview", {}, PreviewIcon())),
      progress_(new QProgressBar) {
  setWindowTitle("Журнал ошибок Qelora");
  LayOut();
  connect(send_, &QPushButton::clicked, this, &CFaultbookDlg::AskForConsent);
  connect(preview_, &QPushButton::clicked, this, &CFaultbookDlg::Preview);

  auto* link = new frame::PanelLink(this, [this](const platform::Message& message) {
    if (message.id == WM_EXPORT_JOURNAL) emit ExportRequested();
    return 0;
  });
  link->AnswerActivation(kInstanceName);
}

void CFaultbookDlg::done(int result) {
  worker_ = {};
  QDialog::done(result);
}

void CFaultbookDlg::closeEvent(QCloseEvent* event) {
  WriteContactFile(EnteredContact());
  QDialog::closeEvent(event);
}

QWidget* CFaultbookDlg::NewBusinessCard() {
  auto* card = new QGroupBox("Заполните пожалуйства свою визитку:");
  auto* rows = new QFormLayout(card);
  const Contact contact = ReadContactFile();
  for (std::size_t field = 0; field < contact.size(); ++field) {
    contact_edits_[field] = new QLineEdit(contact[field]);
    contact_edits_[field]->setMaxLength(kMostContactCharacters);
    rows->addRow(kContactLabels[field], contact_edits_[field]);
  }
  return card;
}

void CFaultbookDlg::LayOut() {
  problem_->setTabChangesFocus(true);
  problem_->setMinimumWidth(85 * fontMetrics().horizontalAdvance('0'));
  preview_->setToolTip("Просмотреть отчет");
  progress_->setRange(0, 0);
  progress_->hide();

  auto* bar = new QHBoxLayout;
  bar->addWidget(send_);
  bar->addWidget(preview_);
  bar->addWidget(progress_, 1);
  bar->addStretch();

  auto* column = new QVBoxLayout(this);
  column->setSizeConstraint(QLayout::SetFixedSize);
  column->addWidget(NewBusinessCard());
  column->addWidget(new QLabel("При возможности более подробно опишите вашу проблему"));
  column->addWidget(problem_);
  column->addLayout(bar);
}

Contact CFaultbookDlg::EnteredContact() const {
  Contact contact;
  std::ranges::transform(contact_edits_, contact.begin(), &QLineEdit::text);
  return contact;
}

void CFaultbookDlg::Preview() {
  if (const auto page = WriteReportPreview(BuildReport(data_, problem_->toPlainText(), EnteredContact()))) {
    frame::OpenPath(this, *page);
  }
}

void CFaultbookDlg::AskForConsent() {
  const QMessageBox* box = OpenMessageBox(
      this, QMessageBox::Warning,
      "Необходимо подтвердить согласие обработки некоторой конфиденциальной информации:  технические характеристики "
      "Вашего компьютера, его имя и имя пользователя, папки комплекса, показанная страница журнала, Ваши визитка и "
      "описание проблемы. Информация будет передана в компанию QELORA для обработки и выявления неполадок.",
      QMessageBox::Yes | QMessageBox::No);
  connect(box, &QDialog::finished, this, [this](int answer) {
    if (answer == QMessageBox::Yes) StartSending();
  });
}

void CFaultbookDlg::StartSending() {
  const std::optional<MailSettings> settings = LoadMailSettings();
  if (!settings) {
    OpenMessageBox(this, QMessageBox::Warning, "Почта не настроена. Заполните файл\n" + MailSettingsPath());
    return;
  }
  EnableButtons(false);
  progress_->show();
  worker_ = std::jthread([this, mail = *settings, problem = problem_->toPlainText(),
                          contact = EnteredContact()](const std::stop_token& stop) mutable {
    const Report report = BuildReport(data_, problem, contact);
    mail.subject = report.subject;
    mail.body = report.body;
    QMetaObject::invokeMethod(progress_, &QWidget::hide);
    const std::optional<MailError> error = SendMail(mail, stop);
    QMetaObject::invokeMethod(this, [this, error] { ShowOutcome(error); });
  });
}

void CFaultbookDlg::ShowOutcome(std::optional<MailError> error) {
  if (!isVisible()) return;
  EnableButtons(true);
  if (error) {
    OpenMessageBox(this, QMessageBox::Warning, ErrorText(*error));
  } else {
    OpenMessageBox(this, QMessageBox::Information, "Письмо отправлено успешно! Спасибо.");
  }
}

void CFaultbookDlg::EnableButtons(bool enabled) {
  send_->setEnabled(enabled);
  preview_->setEnabled(enabled);
}

}  // namespace qelora::faultbook
