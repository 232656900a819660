#pragma once

// The search for record folders.

#include <QSet>
#include <QStringList>
#include <functional>
#include <stop_token>

#include "recording/sigsweep/settings.h"

namespace qelora::sigsweep {

/// Where a scan goes. Every path ends in "/".
struct ScanArea {
  QStringList roots;
  QSet<QString> barriers;  ///< Not entered from above.
};

/// The local disks of a mount table, each without what is mounted inside it.
ScanArea LocalDisks(const char* mount_table = "/proc/self/mounts");

/// One folder, without the kernel's own.
ScanArea OneFolder(const QString& folder);

/// Whether the settings let the files of a folder count.
bool PassesFilters(const QString& folder, const ScanSettings& settings);

/// Is told of each folder with recorded channels, and how many it holds.
using FolderFound = std::function<void(const QString& folder, int pairs)>;

/// Walks the area depth first. It follows no symbolic links.
void RunScan(const ScanArea& area, const ScanSettings& settings, const FolderFound& found, std::stop_token stop);

struct MergeResult {
  int folders = 0;
  bool is_saved = false;
};

/// Writes the found folders and then the other known ones to the list; only those that were not known are marked as
/// new. `known` is what earlier merges have read from the list, and gains what this one reads.
MergeResult MergeAndSaveFolderList(const QString& list_path, const QStringList& found, QStringList& known);

}  // namespace qelora::sigsweep
