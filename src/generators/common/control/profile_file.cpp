#include "generators/common/control/profile_file.h"

#include <QRegularExpression>
#include <algorithm>

#include "platform/files.h"
#include "platform/numbers.h"

namespace qelora::shaker {
namespace {

constexpr QLatin1String kVersionWords("profile version");

bool HasVersion(const QString& line, int version) {
  const qsizetype words = line.indexOf(kVersionWords);
  return words >= 0 && platform::LeadingInteger(line.mid(words + kVersionWords.size())) == version;
}

}  // namespace

std::variant<ProfileSections, ProfileError> ReadProfileSections(const QString& path, const ProfileFormat& format) {
  const std::optional<QStringList> lines = platform::ReadTextLines(path);
  if (!lines) return ProfileError::kUnreadable;

  static const QRegularExpression tag_pattern(R"(\[(\w+) (START|STOP)\])");
  ProfileSections sections;
  QString open_section;
  bool awaits_version = format.needs_version_line;
  bool is_profile = false;
  for (const QString& line : *lines) {
    if (line.trimmed().isEmpty()) continue;
    if (line.contains(format.program)) {
      if (!HasVersion(line, format.version)) return ProfileError::kOutdated;
      awaits_version = false;
    } else if (awaits_version) {
      break;
    } else if (line.contains(kVersionWords)) {
      return ProfileError::kUnreadable;  // Another program's, whose sections may have the same names.
    } else if (const QRegularExpressionMatch tag = tag_pattern.match(line); tag.hasMatch()) {
      open_section = tag.captured(2) == "START" ? tag.captured(1) : QString();
      if (!open_section.isEmpty()) sections[open_section];
      is_profile |=
          std::ranges::any_of(format.sections, [&](const char* name) { return name && open_section == name; });
    } else if (!open_section.isEmpty()) {
      sections[open_section] << line;
    }
  }
  if (awaits_version) return ProfileError::kOutdated;
  // Of a file that was cut off in a section, the last number may be any: 1e-002 becomes 1.
  if (!is_profile || !open_section.isEmpty()) return ProfileError::kUnreadable;
  return sections;
}

ProfileWriter::ProfileWriter(const ProfileFormat& format)
    : text_(QString("%1 %2 %3\n").arg(format.program, kVersionWords).arg(format.version)) {}

void ProfileWriter::AddSection(const QString& name, const QStringList& lines) {
  text_ += '[' + name + " START]\n";
  for (const QString& line : lines) text_ += line + '\n';
  text_ += '[' + name + " STOP]\n";
}

bool ProfileWriter::Save(const QString& path) const {
  return platform::WriteTextFile(path, text_, platform::TextEncoding::kAnsi);
}

QString JoinFields(std::initializer_list<QString> fields) {
  QString line;
  for (const QString& field : fields) line += line.isEmpty() || field.startsWith(' ') ? field : ' ' + field;
  return line;
}

}  // namespace qelora::shaker
