#pragma once

#include <array>

#include "devices/devhub/converter/device.h"
#include "devices/devhub/pages/tab.h"

class QRadioButton;

namespace qelora::activex {
class AddressBox;
}

namespace qelora::devhub {

/// A network module's addresses and link. Only OK writes them.
class CIpAddressTab : public CTab {
 public:
  CIpAddressTab(converter::device& module, const qxadc::EthernetSettings& settings);

  std::optional<Objection> Check() const override;
  QString Apply() override;

 private:
  converter::device& module_;
  const qxadc::EthernetSettings read_;
  std::array<activex::AddressBox*, 3> addresses_;
  QLineEdit* const timeout_;
  QRadioButton* const full_duplex_;
  QRadioButton* const fast_;
};

}  // namespace qelora::devhub
