#pragma once

#include <QTimer>
#include <span>
#include <vector>

#include "frame/editable_table.h"
#include "graphs/stripchart/settings.h"
#include "server/dataport/dataport.h"

namespace qelora::stripchart {

/// The table of the rows' newest values, each with the level of its channel.
class CAllTable : public frame::CListCtrlEx {
 public:
  enum Column { kParameter, kValue, kUnit, kLevel };

  explicit CAllTable(const dataport::CDataportCtrl& port);

  /// A row that gets another meaning loses its value.
  void Configure(const Settings& settings, const frame::ChannelList& channels);
  void ShowValues(std::span<const float> values);

 private:
  void ShowLevels();

  const dataport::CDataportCtrl& port_;
  std::vector<int> channels_;
  QTimer level_timer_;
};

}  // namespace qelora::stripchart
