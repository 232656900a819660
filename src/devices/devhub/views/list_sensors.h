#pragma once

#include <QPointer>
#include <vector>

#include "devices/devhub/views/fitted_list.h"
#include "formats/sensors_config.h"

namespace qelora::devhub {

/// A table of sensors whose cells are edited after a double click. A number that is none leaves the old one.
class CListSensors : public FittedList {
 public:
  CListSensors();

  const std::vector<formats::SensorRecord>& sensors() const { return sensors_; }
  void AddSensor(const formats::SensorRecord& sensor);
  void RemoveSelected();

  bool IsEditing() const { return state() == EditingState; }
  /// Takes what an open editor holds.
  void CommitEdit();

 private:
  class CellEditors;

  void ShowSensor(int row);

  std::vector<formats::SensorRecord> sensors_;
  QPointer<QWidget> editor_;
};

}  // namespace qelora::devhub
