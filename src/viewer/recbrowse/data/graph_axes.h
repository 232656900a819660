#pragma once

#include <QString>
#include <optional>

#include "viewer/recbrowse/data/result_data.h"

/// How a table lies on the axes of its graph.
namespace qelora::recbrowse {

/// The rows that the graph has: those of X, or none when they are too few for a curve.
int GraphPointCount(const ResultData& data);

/// The even steps on which a numeric X lies, as exactly as files hold it. Empty when each point needs its own X.
std::optional<Ramp> UniformX(const ResultData& data);

/// Of a table over dates or even steps of time. The rows of any other count as one a second.
double RowsPerSecond(const ResultData& data);

/// The rows inside the X window of the file's header. Empty when it has none, or one that holds no curve.
std::optional<RowRange> SavedXWindow(const ResultData& data);

struct LevelAxis {
  QString title;
  std::optional<double> reference = {};  ///< Of 0 dB, where a unit names it.
};

/// From the first unit in decibels, such as "дБ(1.0 мкВ)"; without one the title is the unit that all curves share.
LevelAxis LevelAxisOf(const ResultData& data);

}  // namespace qelora::recbrowse
