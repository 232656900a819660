#include "viewer/recbrowse/document.h"

#include <QFileInfo>
#include <new>

#include "viewer/recbrowse/data/signal_file.h"
#include "viewer/recbrowse/data/steady_reading.h"
#include "viewer/recbrowse/data/table_file.h"

namespace qelora::recbrowse {

namespace {

std::optional<DocumentContents> LoadOnce(const QString& path, const Progress& progress) {
  DocumentContents contents{.file_stamp = FileStamp(path)};
  std::optional<ResultData> table;
  switch (KindOf(path)) {
    case FileKind::kTable:
      table = ReadResultTable(path, progress);
      break;
    case FileKind::kSignal:
      table = ImportSignalFile(SiblingFile(path, "anp"), progress);
      break;
    case FileKind::kSpectrogram:
      contents.spectrogram = formats::ReadSpectrogram(path);
      break;
    case FileKind::kUnknown:
      break;
  }
  if (!table && !contents.spectrogram) return std::nullopt;
  if (table) contents.table = std::move(*table);
  return contents;
}

}  // namespace

std::optional<DocumentContents> LoadDocument(const QString& path, const Progress& progress) try {
  QStringList files{path};
  if (KindOf(path) == FileKind::kSignal) files = {SiblingFile(path, "anp"), SiblingFile(path, "ana")};
  std::optional<DocumentContents> contents;
  const bool is_steady = ReadSteadily(files, [&] {
    contents.reset();  // Two would need twice the memory.
    contents = LoadOnce(path, progress);
  });
  return is_steady ? std::move(contents) : std::nullopt;
} catch (const std::bad_alloc&) {
  return std::nullopt;
}

QString CannotOpenText(const QString& path, const QString& file_stamp) {
  const bool is_being_written = QFileInfo::exists(path) && FileStamp(path) != file_stamp;
  return QString("Невозможно открыть файл! ") +
         (is_being_written ? "Его изменяет другая программа."
                           : "Возможно неправильная кодировка или более 2 000 000 000 отсчётов.");
}

CRecbrowseDoc::CRecbrowseDoc(const QString& path, DocumentContents contents)
    : contents_(std::move(contents)), path_(path), title_(QFileInfo(path).fileName()) {}

void CRecbrowseDoc::SetSaved(const QString& path) {
  path_ = path;
  title_ = QFileInfo(path).fileName();
  modified_ = false;
  contents_.table.is_whole = true;
  contents_.table.NoteFileCells();
  contents_.file_stamp = FileStamp(path);
  emit TitleChanged();
}

bool CRecbrowseDoc::HasChangedFile() const {
  return QFileInfo::exists(path_) && FileStamp(path_) != contents_.file_stamp;
}

void CRecbrowseDoc::EditValues(const std::function<bool(ResultData&)>& edit) {
  if (Spectrogram() || !edit(contents_.table)) return;
  modified_ = true;
  emit ValuesChanged();
}

void CRecbrowseDoc::EditTexts(const std::function<void(ResultData&)>& edit) {
  edit(contents_.table);
  modified_ = true;
  emit TextsChanged();
}

void CRecbrowseDoc::SetFormula(int column, const QString& formula) {
  if (Column* found = contents_.table.FindColumn(column)) found->formula = formula;
}

ArchiveLink& CRecbrowseDoc::LinkToArchive(NetworkDataModule& source, const ImportChoice& choice) {
  archive_ = std::make_unique<ArchiveLink>(source, choice, contents_.table);
  const auto renew = [this] {
    // Another stretch of the archive must not be saved over the file of the last one without a question.
    path_.clear();
    title_ = archive_->Title();
    modified_ = false;
    emit TitleChanged();
    emit ValuesChanged();
  };
  connect(archive_.get(), &ArchiveLink::DataChanged, this, renew);
  renew();
  return *archive_;
}

}  // namespace qelora::recbrowse
