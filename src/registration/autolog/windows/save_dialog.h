#pragma once

#include <QDialog>
#include <QRadioButton>

#include "frame/spin_box.h"
#include "registration/autolog/windows/option_boxes.h"
#include "registration/autolog/windows/start_box.h"

namespace qelora::autolog {

/// The dialog of the recording parameters. It touches no device: its caller writes the plan.
class Save : public QDialog {
 public:
  Save(RecorderSetup setup, QWidget* parent);

  const RecorderSetup& Setup() const { return setup_; }
  RecordingPlan Plan() const;
  void accept() override;

 private:
  void LayOut();
  void WarnOfRate();
  double DurationSeconds() const;
  void ShowDuration(double seconds);
  void ShowDataOptions();
  void EditDataOptions();

  const RecorderSetup setup_;
  RecordingPlan plan_;
  /// The box rounds a duration. As long as it shows this, it means the one of `plan_`.
  QString shown_duration_;
  QLabel* const duration_label_ = new QLabel;
  QLineEdit* const duration_ = new QLineEdit;
  QComboBox* const duration_unit_ = new QComboBox;
  QSpinBox* const delay_ = new frame::SpinBox<QSpinBox>;
  StartBox* const start_ = new StartBox(setup_, plan_);
  QRadioButton* const secondary_ = new QRadioButton("Вторичные");
  QCheckBox* const repeats_ = new QCheckBox("Многократный запуск");
  QCheckBox* const gps_ = new QCheckBox("Подстройка точного генератора по GPS");
  GeneratorBox* const generator_ = new GeneratorBox(setup_.dac, plan_);
  LevelWatchBox* const watch_ = new LevelWatchBox(setup_, plan_.watch);
};

}  // namespace qelora::autolog
