#pragma once

#include "devices/devhub/converter/device.h"
#include "devices/devhub/model/memento.h"
#include "devices/devhub/pages/tab.h"

namespace qelora::devhub {

/// The rates of a module's ADC and DAC. A choice acts at once.
class CFrequencyTab : public CTab {
 public:
  explicit CFrequencyTab(converter::device& module);

  void Revert() override { memento_.restore(); }

 private:
  const memento<converter::device> memento_;
};

}  // namespace qelora::devhub
