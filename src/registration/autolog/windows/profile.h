#pragma once

#include <QDialog>
#include <QTableWidget>

#include "formats/sensors_config.h"
#include "registration/autolog/worker.h"

namespace qelora::autolog {

/// The dialog of a recorder's fifteen sensors. It keeps the records themselves, which the grid only shows.
class profile : public QDialog {
 public:
  profile(Worker& worker, RecorderEntry recorder, QWidget* parent);

  /// Writes the sensors, and stays open.
  void accept() override;

 private:
  void LayOutGrid();
  void Exchange(std::function<SensorProfiles(Session&)> job);
  void ShowSlot(int slot, const QString& response = {});
  void ShowActive(std::optional<int> active);
  void Activate(int row);
  void OfferSensors(const QPoint& place);
  void Fill(int slot, const formats::SensorRecord& sensor);

  Worker& worker_;
  const RecorderEntry recorder_;
  SensorProfiles profiles_;
  QTableWidget* const grid_ = new QTableWidget;
};

}  // namespace qelora::autolog
