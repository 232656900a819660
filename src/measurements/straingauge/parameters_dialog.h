#pragma once

#include <QDialog>
#include <QRadioButton>

#include "measurements/straingauge/calibration_editor.h"
#include "measurements/straingauge/settings.h"

namespace qelora::straingauge {

/// The dialog in which the user describes the sensor and how it is read.
class Param : public QDialog {
 public:
  /// `live_reading` must outlive the dialog.
  Param(const Settings& settings, const double& live_reading, QWidget* parent);

  CalibrationEditor* calibration() const { return calibration_; }
  /// Writes what the controls say. A box without a number leaves its field alone.
  void StoreIn(Settings& settings) const;

  void accept() override;

 private:
  void LayOut();
  QLayout* NewSensorColumn();
  void ShowSettings(const Settings& settings);
  void EnableForSensorKind();

  QLineEdit* unit_;
  QCheckBox* relative_;
  QCheckBox* alternating_current_;
  QLineEdit* smoothing_;
  QCheckBox* invert_;
  QRadioButton* transducer_;
  QRadioButton* gauge_;
  QGroupBox* transducer_group_;
  QLineEdit* sensitivity_;
  QLineEdit* range_;
  CalibrationEditor* calibration_;
};

}  // namespace qelora::straingauge
