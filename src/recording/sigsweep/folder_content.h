#pragma once

#include <QString>
#include <QStringList>
#include <vector>

namespace qelora::sigsweep {

/// The names of a channel's two files. Unlike a player, the scanner takes pairs of any name.
struct PairNames {
  QString samples;
  QString header;
};

/// What lies directly in a folder, in the order of the names.
struct FolderContent {
  std::vector<PairNames> pairs;
  QStringList subfolders;
};

enum class Links { kSkip, kFollow };

FolderContent ReadFolder(const QString& folder, Links links);

}  // namespace qelora::sigsweep
