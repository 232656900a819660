#pragma once

#include <QByteArray>
#include <QSize>
#include <QString>

namespace qelora::formats {

/// Builds a document in Rich Text Format paragraph by paragraph, and saves it in one piece.
class RtfWriter {
 public:
  /// Any text, with its tabs and line breaks.
  void AddParagraph(const QString& text);
  /// A paragraph with a picture of that many pixels, made smaller if it is wider than the page.
  void AddPicture(const QByteArray& png, const QSize& size);

  /// Creates or replaces the file. False when it could not be written whole; an earlier file is then untouched.
  [[nodiscard]] bool Save(const QString& path) const;

 private:
  QByteArray body_;
};

}  // namespace qelora::formats
