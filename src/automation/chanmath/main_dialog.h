#pragma once

#include <QComboBox>
#include <QLineEdit>

#include "automation/chanmath/settings.h"
#include "automation/chanmath/worker.h"
#include "frame/instrument.h"
#include "measurements/common/controls.h"
#include "measurements/common/panels.h"

namespace qelora::chanmath {

/// Channel arithmetic: publishes one operation on two channels, and shows the result's mean.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  void SetDefaults(Settings& settings) override;
  void Validate(Settings& settings) const override { chanmath::Validate(settings); }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OnServerFileMode(int) override { StartAnew(); }
  void OnServerStartFile(int) override { StartAnew(); }
  void mousePressEvent(QMouseEvent* event) override;

  measurements::ChannelBox* NewOperand(const QString& name, const QString& hint, std::int32_t Settings::*field);
  QLineEdit* NewCoefficient(const QString& name, const QString& hint, double Settings::*field);
  QLayout* NewColourButtons();
  void LayOut();
  void StartAnew();
  bool HasSignals() const;
  void ShowMean(float mean);

  activex::CNumpanelCtrl* symbol_;
  activex::CNumpanelCtrl* mean_;
  activex::CNumpanelCtrl* unit_;
  measurements::ChannelBox* channel_a_;
  measurements::ChannelBox* channel_b_;
  QComboBox* operation_;
  QLineEdit* multiplier_;
  QLineEdit* offset_;
  /// Why there is no result, as the user has been told; else empty.
  QString refusal_;

  frame::ResultQueue<float> means_{frame::Delivery::kLatest, this, &MainDialog::ShowMean};
  Worker worker_{port(), [this](float mean) { means_.Post(mean); }};
};

}  // namespace qelora::chanmath
