#pragma once

#include <QTableWidget>
#include <span>
#include <vector>

#include "sync/Synchronization/navigation.h"
#include "sync/Synchronization/settings.h"

class QComboBox;

namespace qelora::synchronization {

struct SourceState;

/// One row for each source, green while it answers and red otherwise. It only asks for changes; its owner makes them.
class CDeviceTable : public QTableWidget {
  Q_OBJECT

 public:
  enum Column { kNumber, kName, kTime, kGps, kPtp, kRecord, kOutput, kColumns };

  /// The rows must outlive this.
  explicit CDeviceTable(std::span<const SyncSourceRow> rows);

  int SelectedRow() const { return selected_row_; }
  void ShowSettings(const SyncSettings& settings);
  void ShowState(int row, const SourceState& state);

 signals:
  void RowSelected(int row);
  void RecordSourceChosen(int row);
  void InputSwitched(int row, bool on);
  /// `port` is the n of "COMn", or 0.
  void OutputPortChosen(int row, int port);

 protected:
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void Select(int row);
  void OnItemChanged(QTableWidgetItem* item);
  void ShowOutputPortCombo(int row);
  void ColourRow(int row);

  std::span<const SyncSourceRow> rows_;
  SyncSettings settings_;
  std::vector<bool> answered_;
  int selected_row_ = 0;
  QComboBox* output_list_;
};

/// One column for each module's receiver, with the satellites that it hears.
class CSatelliteTable : public QTableWidget {
 public:
  explicit CSatelliteTable(const QStringList& receivers);

  void UpdateSatelliteColumn(int receiver, std::span<const Satellite> satellites);

 private:
  std::vector<std::vector<Satellite>> shown_;
};

}  // namespace qelora::synchronization
