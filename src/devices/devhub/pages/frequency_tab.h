#pragma once

#include <QTimer>

#include "devices/devhub/converter/device.h"
#include "devices/devhub/pages/tab.h"

namespace qelora::devhub {

/// The rates of a module's ADC and DAC. A choice acts at once.
class CFrequencyTab : public CTab {
 public:
  explicit CFrequencyTab(converter::device& module);

  void Revert() override { module_.CancelEdits(); }

 private:
  converter::device& module_;
  QTimer refresh_timer_;
};

}  // namespace qelora::devhub
