#pragma once

#include <optional>

#include "qxadc/network_settings.h"
#include "qxadc/status.h"
#include "simulator/rig.h"

namespace qelora::simulator {

/// Settings that a module keeps if it has the part that they are for. Nothing follows from them.
template <typename Settings>
struct KeptSettings {
  std::optional<Settings> kept;

  qxadc::Status Read(Settings& settings) const {
    if (kept) settings = *kept;
    return kept ? qxadc::kOk : qxadc::kNotSupported;
  }
  qxadc::Status Save(const Settings& settings) {
    if (kept) kept = settings;
    return kept ? qxadc::kOk : qxadc::kNotSupported;
  }
};

/// The Ethernet and PTP settings of a simulated module, which it forgets when it is unplugged.
struct NetworkMemory {
  explicit NetworkMemory(const ModuleSpec& spec);

  KeptSettings<qxadc::EthernetSettings> ethernet;
  KeptSettings<qxadc::PtpSettings> ptp;
};

}  // namespace qelora::simulator
