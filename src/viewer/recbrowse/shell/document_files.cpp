#include "viewer/recbrowse/shell/document_files.h"

#include <QFileDialog>

#include "frame/config_file.h"
#include "frame/message_box.h"
#include "platform/registry.h"
#include "server/pathctl/pathctl.h"
#include "viewer/recbrowse/data/table_file.h"
#include "viewer/recbrowse/view/progress_dialog.h"
#include "viewer/recbrowse/view/save_dialog.h"

namespace qelora::recbrowse {
namespace {

constexpr int kRecentFiles = 4;

// The last brackets hold the patterns, and are not shown.
constexpr char kDtuFilter[] = "Файл Результатов (*.dtu;*.gru) (*.dtu *.gru)";
constexpr char kDtnFilter[] = "Файл Результатов (*.dtn;*.grn) (*.dtn *.grn)";
constexpr char kAnyFileFilter[] = "Все файлы (*)";

platform::RegistryKey RecentFilesKey() {
  return platform::RegistryKey(platform::Hive::kCurrentUser, kProfileKey + QString("Recent File List"));
}

QString RecentFileName(int index) {
  return QString("File%1").arg(index + 1);
}

/// Puts it first, or with `usable` false takes it off the list.
void NoteRecentFile(const QString& path, bool usable) {
  QStringList files = RecentFiles();
  files.removeAll(path);
  if (usable) files.prepend(path);
  for (int index = 0; index < kRecentFiles; ++index) RecentFilesKey().Write(RecentFileName(index), files.value(index));
}

QString LastFolder() {
  const QStringList recent = RecentFiles();
  return recent.isEmpty() ? pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult) : QFileInfo(recent.front()).path();
}

std::optional<QString> AskDocumentPath(QWidget* parent, const CRecbrowseDoc& document) {
  const bool has_file = !document.Path().isEmpty();
  const QFileInfo file(document.Path());
  QStringList extensions = document.Spectrogram() ? QStringList{"gru", "grn"} : QStringList{"dtu", "dtn"};
  const bool is_older_kind = file.suffix().toLower() == extensions.back();
  if (is_older_kind) extensions.swapItemsAt(0, 1);
  QString name = has_file ? file.completeBaseName() : QString(document.Title()).replace('/', '_');
  name += '.' + extensions.front();
  QString title = "Сохранить как";
  if (!document.Data().is_whole) {
    title = "Сохранить только числа таблицы как";
    name = pathctl::CPathctlCtrl::GetNextFileInDir(file.path() + '/', file.completeBaseName() + '_',
                                                   '.' + extensions.front());
  }
  return AskSavePath(parent, {.title = title,
                              .folder = has_file ? file.path() : LastFolder(),
                              .name = name,
                              .filters = {is_older_kind ? kDtnFilter : kDtuFilter, kAnyFileFilter},
                              .extensions = extensions});
}

/// Asks when the document's file would lose what somebody else has written to it.
bool MayReplaceFile(QWidget* window, const CRecbrowseDoc& document) {
  if (!document.HasChangedFile()) return true;
  return frame::Confirm(window, window->windowTitle(),
                        "Файл " + document.Path() + " изменился с тех пор, как был открыт.\nЗаменить его?");
}

}  // namespace

QString AskOpenPath(QWidget* parent) {
  QFileDialog dialog(parent, "Открыть", LastFolder());
  dialog.setFileMode(QFileDialog::ExistingFile);
  dialog.setOption(QFileDialog::HideNameFilterDetails);
  dialog.setNameFilters({"Поддерживаемые форматы (*.dtu *.gru *.dtn *.grn *.anp *.ana)", kDtuFilter, kDtnFilter,
                         "Файл Данных (*.anp;*.ana) (*.anp *.ana)", kAnyFileFilter});
  return dialog.exec() == QDialog::Accepted ? dialog.selectedFiles().value(0) : QString();
}

std::shared_ptr<CRecbrowseDoc> OpenDocumentFile(QWidget* parent, const QString& path) {
  const QString file_stamp = FileStamp(path);
  std::optional<DocumentContents> contents;
  RunWithProgress(parent, [&](const Progress& progress) { contents = LoadDocument(path, progress); });
  NoteRecentFile(path, contents.has_value());
  if (contents) return std::make_shared<CRecbrowseDoc>(path, std::move(*contents));
  QMessageBox* message = frame::NewMessageBox(QMessageBox::NoIcon, parent, CannotOpenText(path, file_stamp));
  message->setInformativeText(path);
  message->open();
  return nullptr;
}

bool SaveDocumentFile(CRecbrowseView& view, SaveName name) {
  view.CommitEdits();
  // The program may be told to end while the file is written.
  const std::shared_ptr<CRecbrowseDoc> document = view.Document();
  QWidget* window = view.window();
  const bool keeps_name =
      name == SaveName::kOwn && KindOf(document->Path()) == document->SavedKind() && document->Data().is_whole;
  if (keeps_name && !MayReplaceFile(window, *document)) return false;
  const std::optional<QString> path = keeps_name ? document->Path() : AskDocumentPath(window, *document);
  if (!path) return false;
  std::optional<WriteError> error;
  if (!view.Spectrogram()) {
    RunWithProgress(window, [&](const Progress& progress) {
      error = WriteResultTable(*path, document->Data(), document->Path(), progress);
    });
  } else if (!view.Spectrogram()->Save(*path)) {
    error = WriteError{};
  }
  if (error) {
    frame::NewMessageBox(QMessageBox::Critical, window, WriteErrorText(*path, *error))->open();
    return false;
  }
  document->SetSaved(*path);
  NoteRecentFile(*path, true);
  return true;
}

bool MayDiscard(CRecbrowseView& view) {
  view.CommitEdits();
  if (!view.Document()->IsModified()) return true;
  const auto answer = frame::AskToSave(&view, view.Document()->Title());
  return answer == QMessageBox::Discard || (answer == QMessageBox::Save && SaveDocumentFile(view, SaveName::kOwn));
}

QStringList RecentFiles() {
  QStringList files;
  for (int index = 0; index < kRecentFiles; ++index) files << RecentFilesKey().Read(RecentFileName(index)).value_or("");
  files.removeAll(QString());
  return files;
}

}  // namespace qelora::recbrowse
