#pragma once

#include <QComboBox>

#include "activex/chanpick/chanpick_ctrl.h"
#include "activex/levelbar/levelbar_ctrl.h"
#include "activex/numview/numview_ctrl.h"
#include "frame/instrument.h"
#include "samplemeter/settings.h"

namespace qelora::samplemeter {

/// The smallest instrument: the RMS value of one channel.
class MainDialog : public frame::Instrument<Settings> {
 public:
  explicit MainDialog(const frame::ProgramInfo& program = kProgram);

 private:
  void Validate(Settings& settings) const override { samplemeter::Validate(settings); }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void ShowReading(float rms);

  activex::CChanpickCtrl* channel_ = new activex::CChanpickCtrl(port());
  QComboBox* averaging_ = new QComboBox;
  activex::CLevelbarCtrl* level_ = new activex::CLevelbarCtrl;
  activex::CNumviewCtrl* value_ = new activex::CNumviewCtrl;
  activex::CNumviewCtrl* unit_text_ = new activex::CNumviewCtrl;
  frame::ResultQueue<float> readings_{frame::Delivery::kEvery, this, &MainDialog::ShowReading};
};

}  // namespace qelora::samplemeter
