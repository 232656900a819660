#pragma once

#include <QDir>
#include <QString>
#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "simulator/json_node.h"
#include "simulator/terms.h"

/// The terms of a rig file, for whatever has inputs. All faults are thrown as a `RigError`.
namespace qelora::simulator {

inline constexpr int kLargestInteger = std::numeric_limits<int>::max();
inline constexpr double kLargestValue = 1e9;

/// A number of either sign.
double ReadValue(const JsonNode& node, std::optional<double> fallback = {});

/// The folder of the rig file, for one reading of it.
class RigFolder {
 public:
  explicit RigFolder(const QString& path) : folder_(path) {}

  /// The absolute form of a path.
  QString ReadPath(const JsonNode& node) const;
  /// The samples of the file that the node names. Terms that play one file share them.
  std::shared_ptr<const std::vector<float>> ReadSamples(const JsonNode& node);

 private:
  QDir folder_;
  std::map<QString, std::shared_ptr<const std::vector<float>>> samples_;
};

/// What the terms of an input may refer to.
struct TermScope {
  RigFolder& folder;
  int outputs = 0;
  int lines = 0;
  int pwm_channels = 0;
};

/// A list of terms. A noise without a seed gets `own_seed` plus its place in the list, so `own_seed` must lie above 32
/// bits, where no seed of a file does, and differ from that of every other input by at least 256.
Input ReadInput(const JsonNode& terms, const TermScope& scope, std::uint64_t own_seed);

}  // namespace qelora::simulator
