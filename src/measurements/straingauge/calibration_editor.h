#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QGroupBox>
#include <QLineEdit>
#include <QPushButton>

#include "measurements/straingauge/point_list.h"

namespace qelora::straingauge {

/// The part of the parameters dialog in which a calibration file is chosen, taken point by point and saved.
class CalibrationEditor : public QWidget {
  Q_OBJECT

 public:
  /// `live_reading` must outlive the editor.
  CalibrationEditor(bool use_table, const QString& file_name, const double& live_reading);

  bool UsesTable() const { return use_table_->isChecked(); }
  QString FileName() const { return file_name_->text(); }
  void SetUnit(const QString& unit) { points_->SetUnit(unit); }

  /// Whether the dialog may end: the points are saved, or the user agrees to lose them.
  bool MayLeave();

 signals:
  void CalibratingToggled(bool calibrating);
  void SaveFailed(const QString& path);

 protected:
  void changeEvent(QEvent* event) override;

 private:
  void LayOut();
  void EnableControls();
  void Load(const QString& name);
  void Save();

  QCheckBox* use_table_;
  QLineEdit* file_name_;
  QPushButton* browse_;
  QGroupBox* table_group_;
  QCheckBox* calibrating_;
  QComboBox* point_count_;
  PointList* points_;
  QPushButton* save_;
  /// As they were last loaded or saved.
  std::vector<CalibrationPoint> stored_points_;
};

}  // namespace qelora::straingauge
