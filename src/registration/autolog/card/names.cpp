#include "registration/autolog/card/names.h"

#include <QRegularExpression>
#include <tuple>

#include "platform/text.h"

namespace qelora::autolog {
namespace {

/// Cards keep names in windows-1251, and their file system bars some marks and drops a blank at the end.
QString Storable(const QString& text) {
  static const QRegularExpression kBarred(R"([\x00-\x1F"*+,./:;<=>?\[\\\]|]| $)");
  return platform::FromAnsi(platform::ToAnsi(text)).replace(kBarred, "_");
}

}  // namespace

bool IsConfigurationFile(const QString& name) {
  return QStringList{kParametersName, kInfoName, kCalibrationName}.contains(name, Qt::CaseInsensitive);
}

bool IsOwnFile(const QString& name) {
  return IsConfigurationFile(name) || name.compare(kGeneratorName, Qt::CaseInsensitive) == 0;
}

bool IsHarmlessName(const QString& name) {
  return !name.isEmpty() && name != "." && !name.contains("..") && !name.contains('/') && !name.contains('\\');
}

bool IsDataFile(const QString& name) {
  return name.indexOf(".DAT") > 0 && !name.contains("DAC.DAT");
}

int TakePartNumber(QString& name) {
  constexpr int kLastPart = 999;
  for (int part = 1; part <= kLastPart; ++part) {
    const QString extension = QString::asprintf(".%03d", part);
    if (!name.contains(extension)) continue;
    name.replace(extension, ".DAT");
    return part;
  }
  return 0;
}

bool CardFileNameLess(const QString& a, const QString& b) {
  const auto key = [](const QString& name) {
    const QString extension = name.right(3);
    const bool is_first = name.contains(".DAT");
    return std::tuple(name.chopped(extension.size()), is_first ? -1 : extension.toInt());
  };
  const auto [a_stem, a_part] = key(a);
  const auto [b_stem, b_part] = key(b);
  return a_stem != b_stem ? a_stem < b_stem : a_part < b_part;
}

QString CardNameOf(const QString& name, const QStringList& taken) {
  constexpr int kStemLetters = 8;
  constexpr int kExtensionLetters = 4;  // with the point
  const auto fitted = [](const QString& text, int most) {
    return text.size() > most ? text.left(most - 1) + '~' : text;
  };
  const qsizetype dot = name.lastIndexOf('.');
  const bool has_extension = dot >= 0 && dot + 1 < name.size();
  const QString extension = has_extension ? '.' + Storable(name.mid(dot + 1)) : QString();
  const QString stem = Storable(dot < 0 ? name : name.left(name.indexOf(name.mid(dot))));
  QString card_name = fitted(stem, kStemLetters) + fitted(extension, kExtensionLetters);
  if (IsOwnFile(card_name)) return card_name;
  for (int number = 1; taken.contains(card_name, Qt::CaseInsensitive); ++number) {
    const QString mark = '~' + QString::number(number);
    card_name = stem.left(kStemLetters - mark.size()) + mark + fitted(extension, kExtensionLetters);
  }
  return card_name;
}

QString GetDeviceFolderCaption(const QString& caption) {
  static const QRegularExpression kMakerAtEnds("^QEL|QEL$", QRegularExpression::CaseInsensitiveOption);
  return QString(caption).remove(kMakerAtEnds).remove("№").replace("  ", "n").replace('/', '_').replace('\\', '_');
}

QString RecordingStamp(const QDateTime& modified) {
  return QString::asprintf("_%02d", modified.date().year() % 1000) + modified.toString("MMdd_HHmmss");
}

}  // namespace qelora::autolog
