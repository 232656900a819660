#pragma once

#include "devices/devhub/pages/tab.h"
#include "devices/devhub/vinto/device_vintoau.h"

class QCheckBox;
class QSpinBox;

namespace qelora::devhub {

/// How a Vinto-AU interface records. Only OK writes it to the card.
class CVintoAUTab : public CTab {
 public:
  explicit CVintoAUTab(vinto::device_vintoAU& recorder);

  QString Apply() override;

 private:
  vinto::device_vintoAU& recorder_;
  QCheckBox* const cyclic_;
  QSpinBox* const file_size_;
  QCheckBox* const auto_start_;
};

}  // namespace qelora::devhub
