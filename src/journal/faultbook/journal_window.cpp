#include "journal/faultbook/journal_window.h"

#include <QDir>
#include <QFileDialog>
#include <QFileInfo>
#include <QScreen>
#include <QShortcut>
#include <cmath>
#include <utility>

#include "journal/faultbook/collectors.h"
#include "journal/faultbook/controls.h"
#include "journal/faultbook/send_form.h"
#include "platform/numbers.h"
#include "platform/saturated.h"
#include "server/pathctl/pathctl.h"

namespace qelora::faultbook {
namespace {

constexpr char kNotAJournal[] = "Открытый файл не является журналом ошибок Qelora!";

std::optional<int> WholeNumber(const QString& text) {
  const std::optional<double> number = platform::ParseNumber(text);
  return number && *number >= 0 && *number == std::trunc(*number) ? std::optional(platform::Saturated<int>(*number))
                                                                  : std::nullopt;
}

}  // namespace

CFileReportDialog::CFileReportDialog()
    : QDialog(nullptr, Qt::Window),
      list_(new JournalList(this)),
      send_(NewSendButton()),
      total_(new QLabel),
      range_(new QLabel),
      previous_(NewButton("previous", "<<")),
      next_(NewButton("next", ">>")),
      page_size_(new QLineEdit(QString::number(pager_.size))),
      page_size_before_typing_(pager_.size) {
  LayOut();
  connect(send_, &QPushButton::clicked, this, &CFileReportDialog::OpenSendForm);
  connect(previous_, &QPushButton::clicked, this, [this] { TurnPage(-1); });
  connect(next_, &QPushButton::clicked, this, [this] { TurnPage(1); });
  connect(page_size_, &QLineEdit::textEdited, this, &CFileReportDialog::EditPageSize);
  connect(page_size_, &QLineEdit::editingFinished, this, &CFileReportDialog::ApplyPageSize);
  new QShortcut(QKeySequence::Open, this, this, &CFileReportDialog::ChooseJournal);

  const QString folder = pathctl::CPathctlCtrl::PathctlW(pathctl::kDirResult);
  journal_.SetResultDir(folder);
  export_path_ = folder + logviewctl::kExportFileName;
  SetJournalPath(export_path_);
  EnablePageButtons();
  Refresh();
}

void CFileReportDialog::OpenJournal(const QString& path) {
  SetJournalPath(path);
  LoadJournal();
}

void CFileReportDialog::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_F5) {
    Refresh();
  } else if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) {
    ApplyPageSize();
  } else {
    QDialog::keyPressEvent(event);
  }
}

void CFileReportDialog::closeEvent(QCloseEvent* event) {
  // A request from outside may come while the form is open, which has the business card to save.
  for (CFaultbookDlg* form : findChildren<CFaultbookDlg*>()) form->close();
  QDialog::closeEvent(event);
}

void CFileReportDialog::LayOut() {
  const int character = fontMetrics().horizontalAdvance('0');
  total_->setObjectName("total");
  range_->setObjectName("range");
  page_size_->setObjectName("page_size");
  page_size_->setFixedWidth(9 * character);
  previous_->setFixedWidth(5 * character);
  next_->setFixedWidth(5 * character);

  auto* bar = new QHBoxLayout;
  bar->addWidget(send_);
  bar->addSpacing(2 * character);
  bar->addWidget(total_);
  bar->addStretch();
  bar->addWidget(range_);
  bar->addSpacing(2 * character);
  bar->addWidget(previous_);
  bar->addWidget(next_);
  bar->addWidget(new QLabel("Показывать по"));
  bar->addWidget(page_size_);

  auto* column = new QVBoxLayout(this);
  column->addWidget(list_);
  column->addLayout(bar);
  resize(QSize(155 * character, 36 * fontMetrics().height()).boundedTo(screen()->availableSize()));
}

void CFileReportDialog::SetJournalPath(const QString& path) {
  path_ = path;
  pager_.first = 0;
  setWindowTitle("Содержимое журнала ошибок: " + path);
}

void CFileReportDialog::ChooseJournal() {
  QFileDialog dialog(this, "Открыть журнал ошибок Qelora", QFileInfo(path_).path(),
                     "Журнал ошибок Qelora (*.log);;Все файлы (*.*)");
  dialog.setFileMode(QFileDialog::ExistingFile);
  dialog.setDefaultSuffix("log");
  if (dialog.exec() == Accepted) OpenJournal(dialog.selectedFiles().front());
}

void CFileReportDialog::Refresh() {
  // A recorder that begins a new session meanwhile removes the result folder while that is still empty.
  const bool exported = journal_.Read() || (QDir().mkpath(QFileInfo(export_path_).path()) && journal_.Read());
  // After a failed export, an older file must not pass for the present journal.
  if (exported || path_ != export_path_) {
    LoadJournal();
  } else {
    ShowLoadFailure();
  }
}

void CFileReportDialog::LoadJournal() {
  std::optional<JournalPage> page = ReadJournalPage(path_, pager_.first, pager_.size);
  if (!page) return ShowLoadFailure();

  pager_.total = page->total;
  total_->setText(QString("Всего %1 событий").arg(pager_.total));
  range_->setText(
      QString("Отображено с %1 по %2").arg(pager_.first + 1).arg(std::min(pager_.first + pager_.size, pager_.total)));
  EnablePageButtons();
  list_->ShowEvents(page->events);

  const Display display{screen()->size() * screen()->devicePixelRatio(), screen()->depth()};
  std::ranges::move(CollectComputerRows(display), std::back_inserter(page->computer));
  report_data_ = {.computer = std::move(page->computer),
                  .devices = CollectDeviceRows(),
                  .settings = CollectSettingRows(),
                  .files = CollectFileRows(),
                  .events = std::move(page->events)};
}

void CFileReportDialog::ShowLoadFailure() {
  // The report keeps the events of the last page that could be read.
  report_data_.events = std::exchange(report_data_, {}).events;
  problem_ = kNotAJournal;
  list_->ShowNotice(kNotAJournal);
}

void CFileReportDialog::EnablePageButtons() {
  previous_->setEnabled(pager_.HasPrevious());
  next_->setEnabled(pager_.HasNext());
}

void CFileReportDialog::TurnPage(int pages) {
  pager_.first = std::max<std::int64_t>(pager_.first + pages * pager_.size, 0);
  EnablePageButtons();
  LoadJournal();
}

void CFileReportDialog::EditPageSize(const QString& text) {
  const std::optional<int> typed = WholeNumber(text);
  pager_.size = typed ? std::max(*typed, 1) : page_size_before_typing_;
  if (typed && *typed < 1) page_size_->setText(QString::number(pager_.size));
  EnablePageButtons();
}

void CFileReportDialog::ApplyPageSize() {
  const QString typed = page_size_->text();
  page_size_before_typing_ = pager_.size;
  page_size_->setText(QString::number(pager_.size));
  if (!WholeNumber(typed)) OpenMessageBox(this, QMessageBox::Warning, "Введите целое число.");
  const int rows = list_->rowCount();
  if (rows != pager_.size && !(pager_.size > rows && rows == pager_.total)) LoadJournal();
}

void CFileReportDialog::OpenSendForm() {
  auto* form = new CFaultbookDlg(report_data_, problem_, this);
  form->setAttribute(Qt::WA_DeleteOnClose);
  connect(form, &CFaultbookDlg::ExportRequested, &journal_, &logviewctl::CLogviewctlCtrl::Read);
  form->open();
}

}  // namespace qelora::faultbook
