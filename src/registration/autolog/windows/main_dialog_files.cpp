// The main window's two lists of files, and the transfers between them.

#include <QDir>

#include "formats/folder_list.h"
#include "platform/numbers.h"
#include "platform/registry.h"
#include "recording/common/folder_dialog.h"
#include "registration/autolog/windows/main_dialog.h"
#include "registration/autolog/windows/messages.h"
#include "server/pathctl/pathctl.h"

namespace qelora::autolog {
namespace {

using pathctl::CPathctlCtrl;

constexpr char kLastFolderName[] = "LastWriteDirectory";

platform::RegistryKey ProgramProfile() {
  return platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\autolog");
}

}  // namespace

QString CAutologDlg::FirstFolder() {
  const QString last = ProgramProfile().Read(kLastFolderName).value_or(QString());
  return last.isEmpty() ? CPathctlCtrl::PathctlW(pathctl::kDirSignal) : last;
}

void CAutologDlg::ShowListing(const CardListing& listing) {
  listing_ = listing;
  QStringList lines;
  for (const CardFileEntry& file : listing.files) lines << file.ListLine();
  // A list that has not changed keeps its selection.
  bool is_same = lines.size() == card_->List().count();
  for (int row = 0; is_same && row < lines.size(); ++row) is_same = card_->List().item(row)->text() == lines[row];
  if (!is_same) card_->ShowFiles(lines);
  if (!unit_.IsHosted()) {
    usage_bar_->SetPos(listing.capacity_kb != 0 ? listing.UsedPercent() : 0);
    usage_bar_->SetCaption(listing.Summary());
  }
  EnableControls();
}

void CAutologDlg::ShowProgress(const TransferProgress& progress) {
  const auto whole = [](double percent) { return QString::number(static_cast<int>(percent)) + '%'; };
  if (transfer_ == Transfer::kDownload) {
    card_->ShowProgress(progress.file_name + platform::FormatNumber(u" %0.2f%%", progress.file_percent),
                        whole(progress.total_percent) + ' ' + progress.remaining, progress);
  } else {
    computer_->ShowProgress(progress.file_name + ' ' + whole(progress.file_percent), whole(progress.total_percent),
                            progress);
  }
}

void CAutologDlg::SetFolder(const QString& folder) {
  folder_->SetFolder(formats::WithSlash(folder));
  ListComputerFolder();
}

void CAutologDlg::KeepOutputFolder(const QString& folder) {
  SetFolder(folder);
  ProgramProfile().Write(kLastFolderName, folder);
}

void CAutologDlg::ListComputerFolder() {
  computer_->ShowFiles(QDir(folder_->Folder()).entryList(QDir::Files, QDir::Name | QDir::IgnoreCase));
  if (active_side_ == computer_) active_side_ = nullptr;
  EnableControls();
}

void CAutologDlg::RefreshLists() {
  RunLocked(&Session::ListCard);
  ListComputerFolder();
}

void CAutologDlg::BrowseForFolder() {
  auto* browser = new recording::FolderDialog(this, folder_->Folder());
  connect(browser, &QDialog::accepted, this, [this, browser] {
    const QString path = browser->selectedFiles().value(0);
    SetFolder(QFileInfo(path).isFile() ? QFileInfo(path).path() : path);
    CPathctlCtrl::QelSetPath(pathctl::kDirSignal, folder_->Folder());
    RefreshLists();
  });
  OpenOnce(*browser);
}

void CAutologDlg::OpenNextFolder() {
  if (!CPathctlCtrl::GetNextSignals().isEmpty()) SetFolder(CPathctlCtrl::PathctlW(pathctl::kDirSignal));
}

std::vector<CardFileEntry> CAutologDlg::SelectedCardFiles() const {
  std::vector<CardFileEntry> files;
  for (const int row : card_->SelectedRows()) files.push_back(listing_.files[row]);
  return files;
}

QStringList CAutologDlg::SelectedPcFiles() const {
  QStringList paths;
  for (const int row : computer_->SelectedRows()) paths << folder_->Folder() + computer_->List().item(row)->text();
  return paths;
}

void CAutologDlg::ConfirmDeletion(int count, std::function<void()> act) {
  if (count == 0) return;
  Confirm(*this,
          count == 1 ? "Вы действительно ходите удалить выбранный файл?"
                     : "Вы действительно ходите удалить выбранные файлы?",
          QMessageBox::Ok, std::move(act));
}

void CAutologDlg::DeleteSelectedCardFiles() {
  const std::vector<CardFileEntry> files = SelectedCardFiles();
  // The recorder may be unplugged while the question stands, and another take its place.
  ConfirmDeletion(files.size(), [this, files, recorder = Chosen()] {
    if (recorder == Chosen()) RunLocked([files](Session& session) { session.DeleteFiles(files); });
  });
}

void CAutologDlg::DeleteSelectedPcFiles() {
  const QStringList paths = SelectedPcFiles();
  ConfirmDeletion(paths.size(), [this, paths] {
    for (const QString& path : paths) {
      QFile file(path);
      if (file.remove()) continue;
      ReportDeviceError("Не удалось удалить файл " + path + ": " + file.errorString());
      break;
    }
    ListComputerFolder();
  });
}

void CAutologDlg::StartCardDownload() {
  RunTransfer(Transfer::kDownload, [files = SelectedCardFiles(), folder = folder_->Folder()](Session& session) {
    session.Download(files, folder);
  });
}

void CAutologDlg::StartCardUpload(const QStringList& paths) {
  RunTransfer(Transfer::kUpload, [paths](Session& session) { session.Upload(paths); });
}

void CAutologDlg::StartCardFormat() {
  const auto format = [this, recorder = Chosen()] {
    if (recorder == Chosen()) RunTransfer(Transfer::kFormat, &Session::FormatCard);
  };
  Confirm(*this, "Внимание! Форматирование уничтожит ВСЕ данные на этом диске. \n Желаете продолжить форматирование ?",
          QMessageBox::Yes, format, QMessageBox::Warning)
      ->setDefaultButton(QMessageBox::No);
}

void CAutologDlg::RunLocked(Worker::Job job, Worker::Done done, Worker::AtClose at_close) {
  ++locks_;
  EnableControls();
  const auto unlock = [this, done = std::move(done)] {
    --locks_;
    EnableControls();
    if (done) done();
  };
  worker_.DoOn(Chosen(), std::move(job), unlock, at_close);
}

void CAutologDlg::RunTransfer(Transfer transfer, Worker::Job job) {
  if (transfer_ != Transfer::kNone) return;
  SetTransfer(transfer);
  RunLocked(std::move(job), [this, transfer] {
    SetTransfer(Transfer::kNone);
    if (transfer != Transfer::kFormat) ListComputerFolder();
    if (transfer != Transfer::kDownload) RecheckDevices();
  });
}

void CAutologDlg::SetTransfer(Transfer transfer) {
  transfer_ = transfer;
  card_->ShowBars(transfer == Transfer::kDownload);
  computer_->ShowBars(transfer == Transfer::kUpload);
  format_bar_->setVisible(transfer == Transfer::kFormat);
  usage_bar_->setVisible(transfer != Transfer::kFormat);
}

}  // namespace qelora::autolog
