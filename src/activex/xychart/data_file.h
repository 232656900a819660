#pragma once

#include <QString>

#include "activex/xychart/model.h"

/// The chart's own text file (docs/formats/xychart-file.md) and its clipboard text. A file that cannot be read or
/// written gives false and changes nothing.
namespace qelora::xychart {

[[nodiscard]] bool SaveFile(const Model& model, const QString& path);

/// Replaces the comments and the points, and sets the time limits for them.
[[nodiscard]] bool LoadFile(Model& model, const QString& path);
[[nodiscard]] bool LoadFileComments(Model& model, const QString& path);

/// The comments that are not empty, the four read-out formats as a header, and a row for every point in the order of
/// time.
QString ClipboardText(const Model& model);

}  // namespace qelora::xychart
