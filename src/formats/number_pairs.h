#pragma once

#include <QString>
#include <span>
#include <utility>
#include <vector>

/// A short table as text, with two numbers on each line: a calibration, a regulator's profile.
namespace qelora::formats {

using NumberPair = std::pair<double, double>;

/// At most 16 pairs, in the file's order, up to the first line that holds something else or a number that is not finite
/// as a float. None without a file.
std::vector<NumberPair> ReadNumberPairs(const QString& path);
[[nodiscard]] bool WriteNumberPairs(const QString& path, std::span<const NumberPair> pairs);

}  // namespace qelora::formats
