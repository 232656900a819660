#pragma once

#include <QString>

#include "formats/devices_config.h"

namespace qelora::devhub::converter {

/// What the user sets for a channel, and the server learns only through devices.cfg.
struct Description {
  QString name = {};
  QString units = {};
  float sense = 0;  ///< Volts per unit.
  float reference = 0;
  float shift = 0;
  float amplify = 1;
  QString afch = {};  ///< Its frequency-response correction file; empty for none.

  bool operator==(const Description&) const = default;
};

inline Description DescriptionIn(const formats::ChannelConfig& channel) {
  return {channel.name,
          channel.units,
          static_cast<float>(channel.Sense),
          static_cast<float>(channel.Reference),
          static_cast<float>(channel.Shift),
          static_cast<float>(channel.Amplify),
          channel.AFCH};
}

}  // namespace qelora::devhub::converter
