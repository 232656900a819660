#pragma once

#include <QString>

namespace qelora::devices {

enum class Lamp { kIdle, kFound, kConnected };

/// What a wizard's row says of its module.
struct RowStatus {
  Lamp lamp = Lamp::kIdle;
  QString text;
};

}  // namespace qelora::devices
