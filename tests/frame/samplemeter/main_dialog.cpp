#include "samplemeter/main_dialog.h"

#include <QGridLayout>

#include "frame/value_format.h"
#include "samplemeter/rms.h"

namespace qelora::samplemeter {
namespace {

enum RemoteCode { kSetChannel = 0, kSetAveraging = 1 };

}  // namespace

MainDialog::MainDialog(const frame::ProgramInfo& program) : Instrument(program) {
  channel_->setObjectName("channel");
  averaging_->setObjectName("averaging");
  averaging_->addItems({"Быстро 0.1 с", "Медленно 1 с"});
  value_->setObjectName("value");

  auto* grid = new QGridLayout(this);
  grid->addWidget(value_, 0, 0, 3, 1);
  grid->addWidget(unit_text_, 0, 1, 3, 1);
  grid->addWidget(channel_, 0, 2);
  grid->addWidget(averaging_, 1, 2);
  grid->addWidget(level_, 2, 2);
  grid->setColumnStretch(0, 5);
  grid->setColumnStretch(1, 2);
  grid->setColumnStretch(2, 4);

  connect(channel_, &activex::CChanpickCtrl::ChannelPicked, this,
          [this](int index) { Edit([&](Settings& s) { s.ChooseChannel(index); }); });
  connect(averaging_, &QComboBox::currentIndexChanged, this,
          [this](int index) { Edit([&](Settings& s) { s.averaging = Averaging{index}; }); });
}

void MainDialog::OnApplyParameters(const Settings&, frame::SettingsSource) {
  const frame::ChannelInfo& channel = channels()[settings().channel];
  setWindowTitle(QString(kProgram.title) + " - " + channel.name);
  channel_->SetChannel(settings().channel);
  averaging_->setCurrentIndex(static_cast<int>(settings().averaging));
  unit_text_->SetText(channel.unit);

  readings_.Clear();
  reader().Start({.channels = {settings().channel}, .step_s = settings().StepSeconds()},
                 [this](const frame::Block& block) { readings_.Post(Rms(block.samples[0])); });
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  switch (command.code) {
    case kSetChannel:
      return Edit([&](Settings& s) { s.ChooseChannel(command.Integer()); });
    case kSetAveraging:
      return Edit([&](Settings& s) { s.averaging = Averaging{command.Integer()}; });
  }
}

void MainDialog::ShowReading(float rms) {
  const frame::ChannelInfo& channel = channels()[settings().channel];
  value_->SetText(frame::DigitsFor(channel.max_level, channel.min_level).Format(rms));
  level_->SetLevel(port().CurLevel(settings().channel));
  unit().SendResult(rms);
}

}  // namespace qelora::samplemeter
