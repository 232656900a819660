#pragma once

#include <QObject>
#include <QString>
#include <memory>
#include <optional>

#include "formats/spectrogram_file.h"
#include "viewer/recbrowse/archive/archive_link.h"
#include "viewer/recbrowse/data/file_kinds.h"
#include "viewer/recbrowse/data/result_data.h"

namespace qelora::recbrowse {

/// What a file holds: a spectrogram, or else a table.
struct DocumentContents {
  ResultData table = {};
  std::optional<formats::Spectrogram> spectrogram = {};
  QString file_stamp = {};  ///< Taken before the file was read.
};

/// For the load thread. Empty for a file that is missing, damaged, too large or of no known kind, and for one that
/// another program keeps writing anew.
std::optional<DocumentContents> LoadDocument(const QString& path, const Progress& progress);

/// What the user is told when that was empty. The stamp is the file's from before.
QString CannotOpenText(const QString& path, const QString& file_stamp);

/// A table or a spectrogram, shared by the windows that show it.
class CRecbrowseDoc : public QObject {
  Q_OBJECT

 public:
  /// One that has no file yet.
  explicit CRecbrowseDoc(const QString& title) : title_(title) {}
  CRecbrowseDoc(const QString& path, DocumentContents contents);

  const ResultData& Data() const { return contents_.table; }
  /// Null for a table.
  const formats::Spectrogram* Spectrogram() const { return contents_.spectrogram ? &*contents_.spectrogram : nullptr; }

  const QString& Path() const { return path_; }
  const QString& Title() const { return title_; }
  bool IsModified() const { return modified_; }
  /// Whether the file holds something else than when it was read or saved here.
  bool HasChangedFile() const;
  /// The kind of file that it is saved as.
  FileKind SavedKind() const { return Spectrogram() ? FileKind::kSpectrogram : FileKind::kTable; }
  void SetSaved(const QString& path);

  /// `edit` changes values or columns, and returns whether it has.
  void EditValues(const std::function<bool(ResultData&)>& edit);
  /// `edit` changes only names, units or information lines.
  void EditTexts(const std::function<void(ResultData&)>& edit);
  /// Kept for a column that exists, and not saved.
  void SetFormula(int column, const QString& formula);

  /// Makes it an import, which the caller then starts.
  ArchiveLink& LinkToArchive(NetworkDataModule& source, const ImportChoice& choice);
  /// Null unless it is an import.
  ArchiveLink* Archive() const { return archive_.get(); }

 signals:
  void ValuesChanged();
  void TextsChanged();
  void TitleChanged();

 private:
  DocumentContents contents_;
  QString path_;
  QString title_;
  bool modified_ = false;
  std::unique_ptr<ArchiveLink> archive_;
};

}  // namespace qelora::recbrowse
