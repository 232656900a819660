#include <QAction>

#include "frame/completing_dialog.h"
#include "generators/common/control/templates.h"
#include "generators/common/main_window.h"
#include "generators/common/window_settings.h"
#include "server/pathctl/suite_files.h"

namespace qelora::shaker {
namespace {

QString WithEnding(const QString& name, const ProjectFiles& files) {
  return name.endsWith(files.extension) ? name : name + files.extension;
}

/// It hands the path to `use`, unless the user cancels.
void OpenProjectDialog(MainWindow* window, const ProjectFiles& files, QFileDialog::AcceptMode mode,
                       void (MainWindow::*use)(const QString&)) {
  const bool opens = mode == QFileDialog::AcceptOpen;
  auto* dialog = new frame::CompletingDialog(window, opens ? files.open_title : files.save_title,
                                             pathctl::ConfigPath({}), files.filter);
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  dialog->setAcceptMode(mode);
  dialog->setFileMode(opens ? QFileDialog::ExistingFile : QFileDialog::AnyFile);
  dialog->setDefaultSuffix(files.extension);
  dialog->SetCompletion([&files](const QString& typed) { return WithEnding(typed, files); });
  QObject::connect(dialog, &QFileDialog::fileSelected, window, use);
  dialog->open();
}

}  // namespace

void MainWindow::OpenProject(const QString& path) {
  if (IsRunning()) return AddJournalEntry({program_.wording.already_running});
  RefreshSensors();
  RecordedTest tested{Facts(), std::exchange(test_.rows, {})};
  if (const std::optional<ProfileError> error = LoadProfile(path)) {
    test_.rows = std::move(tested.rows);
    const Clauses& clauses = program_.clauses;
    return AddJournalEntry(
        *error == ProfileError::kOutdated
            ? JournalEntry{"Устаревшая версия файла", kWarningColor, clauses.outdated_profile}
            : JournalEntry{"Ошибка! Невозможно загрузить файл " + path, kWarningColor, clauses.unreadable_profile});
  }
  if (!tested.rows.empty()) recorded_ = std::move(tested);
  loaded_project_ = path;
  SetProject(path);
  if (channel_dialog_) channel_dialog_->FillChannelTable();
  ReloadResultWindows();
  AddJournalEntry({QString("Проект %1 загружен").arg(path)});
}

void MainWindow::SaveProjectAs(const QString& name) {
  const QString path = WithEnding(name, program_.projects);
  if (!WriteProject(path)) return;
  SetProject(path);
  if (HasTestResults() && HasTestedProfile()) {
    test_.facts.project = path;
    OnTestNamed();
  }
  AddJournalEntry({"Проект сохранен как " + path});
}

void MainWindow::RestoreProject() {
  const ProjectFiles& files = program_.projects;
  const std::optional<QString> remembered = ReadRememberedProfile(pathctl::ConfigPath(program_.settings_file));
  loaded_project_ = remembered.value_or(QString());
  // The settings file marks the examples as copied: they are the user's from now on.
  if (!remembered && files.copies_examples && WriteSettings()) std::ranges::for_each(files.examples, CopyTemplate);

  QString path = loaded_project_;
  if (path.isEmpty() && IsExampleRun() && !files.examples.isEmpty()) {
    const QString& example = files.examples.front();
    path = pathctl::ConfigPath(example);
    const bool is_there = QFile::exists(path) || (files.copies_examples && CopyTemplate(example));
    if (!is_there) path = TemplatePath(example);
  }
  if (QFile::exists(path)) OpenProject(path);
}

void MainWindow::AskAndOpenProject() {
  if (IsRunning()) return AddJournalEntry({program_.wording.already_running});
  OpenProjectDialog(this, program_.projects, QFileDialog::AcceptOpen, &MainWindow::OpenProject);
}

void MainWindow::AskAndSaveProject() {
  OpenProjectDialog(this, program_.projects, QFileDialog::AcceptSave, &MainWindow::SaveProjectAs);
}

bool MainWindow::WriteProject(const QString& path) {
  if (SaveProfile(path)) return true;
  AddJournalEntry(
      {"Ошибка! Невозможно открыть файл для записи " + path, kWarningColor, program_.clauses.unwritable_profile});
  return false;
}

void MainWindow::SetProject(const QString& path) {
  project_ = path;
  save_action_->setEnabled(!path.startsWith(TemplatePath({})));  // Nothing is saved to the installation.
  ShowTitle();
}

bool MainWindow::WriteSettings() const {
  return WriteWindowSettings(pathctl::ConfigPath(program_.settings_file), loaded_project_,
                             program_.settings_have_colors);
}

}  // namespace qelora::shaker
