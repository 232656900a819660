#pragma once

// The scanner's list of record folders. See docs/formats/folder-list.md.
//
// Every change takes one lock across its read and its write, waiting up to three seconds for it, and replaces the file
// whole. Nothing is written after a failed read. Any thread of any process may call these functions.

#include <QString>
#include <functional>
#include <optional>
#include <vector>

namespace qelora::formats {

/// The list's name in the configuration folder.
inline constexpr char kFolderListName[] = "signalscanner.cfg";

/// Stands before a folder that no client has looked at yet.
inline constexpr QStringView kNewMark = u"[n]";

/// A folder as the list spells it: ending in "/".
QString WithSlash(const QString& folder);

/// The same with its links and ".." resolved, which is how a folder gets on the list. One that does not exist keeps its
/// path.
QString RealFolder(const QString& folder);

struct ListedFolder {
  QString path;         ///< Absolute, ending in "/".
  bool is_new = false;  ///< No client has looked at it yet.

  bool operator==(const ListedFolder&) const = default;
};

using FolderList = std::vector<ListedFolder>;

/// The lines that name an absolute path, in their order. A missing file is an empty list; one that cannot be read gives
/// nothing.
std::optional<FolderList> ReadFolderList(const QString& list_path);

/// Adds `RealFolder` with the mark of a new folder, and leaves the other lines as they are.
[[nodiscard]] bool AppendToFolderList(const QString& list_path, const QString& folder);

/// Reads the list, lets `change` edit it, and writes it back. A path that no line can hold is left out.
[[nodiscard]] bool UpdateFolderList(const QString& list_path, const std::function<void(FolderList&)>& change);

/// Leaves only the byte-order mark.
[[nodiscard]] bool ClearFolderList(const QString& list_path);

/// Deletes the file. False when there is none.
[[nodiscard]] bool RemoveFolderList(const QString& list_path);

}  // namespace qelora::formats
