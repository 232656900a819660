#pragma once

#include "devices/devhub/views/fitted_list.h"
#include "devices/devhub/views/node_rows.h"

namespace qelora::devhub {

/// The detailed view: each channel with its calibration, under a row of its device that has the columns' captions.
class CDevicesList : public FittedList {
 public:
  CDevicesList();

  NodeRows& rows() { return rows_; }

 private:
  void WriteRow(QTreeWidgetItem& item, const object& node);

  NodeRows rows_{*this, std::bind_front(&CDevicesList::WriteRow, this)};
};

}  // namespace qelora::devhub
