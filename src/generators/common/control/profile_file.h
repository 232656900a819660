#pragma once

#include <QMap>
#include <QString>
#include <QStringList>
#include <array>
#include <initializer_list>
#include <variant>

/// The frame of all profile files: a version line, then sections between "[NAME START]" and "[NAME STOP]".
namespace qelora::shaker {

struct ProfileFormat {
  const char* program;
  int version;
  /// A file with none of these sections is no profile.
  std::array<const char*, 4> sections;
  /// Otherwise a file without a version line is read all the same.
  bool needs_version_line = false;
};

enum class ProfileError { kUnreadable, kOutdated };

/// The lines of each section that the file has, by its name. Blank lines, and those outside the sections, are left out.
using ProfileSections = QMap<QString, QStringList>;

std::variant<ProfileSections, ProfileError> ReadProfileSections(const QString& path, const ProfileFormat& format);

class ProfileWriter {
 public:
  explicit ProfileWriter(const ProfileFormat& format);

  void AddSection(const QString& name, const QStringList& lines);
  [[nodiscard]] bool Save(const QString& path) const;

 private:
  QString text_;
};

/// Joins fields that only their widths set apart, with a blank before one that fills its width.
QString JoinFields(std::initializer_list<QString> fields);

}  // namespace qelora::shaker
