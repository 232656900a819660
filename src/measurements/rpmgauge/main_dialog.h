#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <array>
#include <optional>

#include "activex/tachoctl/tachoctl_ctrl.h"
#include "frame/result_channel.h"
#include "measurements/common/meter.h"
#include "measurements/common/panels.h"
#include "measurements/rpmgauge/settings.h"
#include "measurements/rpmgauge/tachometer.h"

namespace qelora::rpmgauge {

/// The tachometer: shows and publishes the speed of a shaft and the count of its revolutions. The count starts from
/// zero with every change of a setting.
class MainDialog : public measurements::Meter<Settings, std::optional<Reading>> {
 public:
  MainDialog();

 private:
  struct GearBoxes {
    measurements::NumberBox* driving;
    measurements::NumberBox* driven;
  };

  // The window; in main_dialog_controls.cpp.
  QLayout* NewCounterRow();
  QLayout* NewGearTrain();
  QLayout* NewOptions();
  measurements::NumberBox* NewTeethBox(int pair, std::int32_t GearPair::*teeth, const QString& name,
                                       const QString& hint);
  measurements::NumberBox* NewThresholdBox(float Settings::*threshold, const QString& name, const QString& hint);
  QCheckBox* NewCheckBox(std::int32_t Settings::*flag, const char* name, const QString& text, const QString& hint);
  void LayOut();
  void ShowSettings();
  void ShowCountAndThresholds();

  void Validate(Settings& settings) const override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  std::optional<Reading> Measure(frame::Block& block) override;
  void ShowReading(const std::optional<Reading>& reading) override;
  void ClearReading() override;

  frame::ReadPlan Plan() const;
  void Restart();
  /// Takes the units over and describes the published channels. The reader must stand still.
  void DescribeOutputs();
  void ChangeUnitsKeepingCount(Units units);

  activex::CTachoctlCtrl* dial_ = nullptr;
  activex::CNumviewCtrl* counter_ = nullptr;
  measurements::ChannelBox* channel_ = nullptr;
  std::array<GearBoxes, kGearPairs> gears_{};
  QLineEdit* ratio_ = nullptr;
  measurements::NumberBox* upper_threshold_ = nullptr;
  measurements::NumberBox* lower_threshold_ = nullptr;
  QCheckBox* auto_threshold_ = nullptr;
  QCheckBox* count_channel_ = nullptr;
  QComboBox* multiplier_ = nullptr;
  QComboBox* units_ = nullptr;

  bool has_reading_ = false;

  // What the reader's thread uses. It leaves the settings alone, into which every reading is written.
  Tachometer tachometer_;
  int samples_in_reading_ = 0;
  double seconds_per_unit_ = 1;
  bool publishes_count_ = false;
  frame::ResultChannel published_speed_{port(), 0};
  frame::ResultChannel published_count_{port(), 1};
};

/// The text of the units, as the list and the published channel have it.
QString UnitsText(Units units);

}  // namespace qelora::rpmgauge
