#pragma once

#include <QFontMetrics>
#include <QLineEdit>

namespace qelora::recording {

/// The path with ".../" in place of as many components after the root as it takes to fit. The last one always stays.
QString CompactPath(const QString& path, int width, const QFontMetrics& metrics);

/// A read-only line that shows a folder shortened to its width, with the whole path as its tool tip.
class FolderEdit : public QLineEdit {
  Q_OBJECT

 public:
  explicit FolderEdit(QWidget* parent = nullptr);

  const QString& Folder() const { return folder_; }
  void SetFolder(const QString& folder);

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  void ShowFolder();

  QString folder_;
};

}  // namespace qelora::recording
