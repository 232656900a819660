#pragma once

#include <QTimer>

#include "devices/devhub/converter/device.h"
#include "devices/devhub/model/memento.h"
#include "devices/devhub/pages/check_group_box.h"
#include "devices/devhub/pages/tab.h"

namespace qelora::devhub {

/// The levels, outputs and output drivers of a module's digital lines. A click acts at once.
class CDigPortTab : public CTab {
 public:
  explicit CDigPortTab(converter::device& module);

  QString Apply() override {
    module_.leave_outputs_to_programs();
    return {};
  }
  void Revert() override { memento_.restore(); }

 private:
  void Refresh();
  void WriteLines(std::uint32_t mask);

  converter::device& module_;
  const memento<converter::device> memento_;
  CCheckGroupBox* inputs_;
  CCheckGroupBox* outputs_;
  CCheckGroupBox* enables_;
  QTimer refresh_timer_;
};

}  // namespace qelora::devhub
