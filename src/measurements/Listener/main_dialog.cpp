#include "measurements/Listener/main_dialog.h"

#include <QGridLayout>
#include <QLabel>

namespace qelora::listener {
namespace {

constexpr frame::ProgramInfo kProgram{
    .name = "Listener",
    .title = "Прослушивание каналов",
    .family = frame::Family::kOlder,
    .settings = {.identity = frame::Identity::kNone},
    .panel_switch = nullptr,
    .escape = frame::Escape::kCloses,
};

constexpr int kGainTick = 10;

QSlider* NewSlider(const QString& name, int lowest, int highest, int position) {
  constexpr int kKeySteps = 100;
  constexpr int kPageSteps = 15;
  auto* slider = new QSlider(Qt::Horizontal);
  slider->setObjectName(name);
  slider->setRange(lowest, highest);
  slider->setValue(position);
  slider->setSingleStep((highest - lowest) / kKeySteps);
  slider->setPageStep((highest - lowest) / kPageSteps);
  return slider;
}

}  // namespace

MainDialog::MainDialog(std::optional<QString> output_name)
    : CDialog_QEL(kProgram, 0),
      output_name_(std::move(output_name)),
      channel_(new activex::CChanpickCtrl(port())),
      volume_(NewSlider("volume", 0, kFullVolume, kMiddleVolume)),
      gain_(NewSlider("gain", kLowestGain, kHighestGain, 0)),
      mute_(new QCheckBox("   Выкл.")),
      failure_(new QMessageBox(QMessageBox::Warning, kProgram.title, "Failed to open waveform output device.",
                               QMessageBox::Ok, this)) {
  LayOut();
  TakeLoudness();
  connect(channel_, &activex::CChanpickCtrl::ChannelPicked, this, [this] {
    RefreshChannels();  // It may have come just now.
    played_ = channels()[channel_->Channel()];
    if (!played_.from_record) chosen_ = played_.is_demonstration ? frame::ChannelInfo() : played_;
    Restart();
  });
  connect(volume_, &QSlider::valueChanged, this, &MainDialog::TakeLoudness);
  connect(gain_, &QSlider::valueChanged, this, &MainDialog::TakeLoudness);
  connect(mute_, &QCheckBox::toggled, this, &MainDialog::TakeLoudness);
  connect(this, &QDialog::finished, this, [this] { player_.Interrupt(); });
  if (!output_name_) {
    ShowError("Устройство воспроизведения звука не найдено");
    RequestClose();
  }
}

void MainDialog::LayOut() {
  channel_->setObjectName("channel");
  mute_->setObjectName("mute");
  gain_->setTickPosition(QSlider::TicksBelow);
  gain_->setTickInterval(kGainTick);

  auto* grid = new QGridLayout(this);
  grid->addWidget(new QLabel("Канал"), 0, 0);
  grid->addWidget(channel_, 0, 1, 1, 2);
  grid->addWidget(new QLabel("Громкость"), 1, 0);
  grid->addWidget(volume_, 1, 1);
  grid->addWidget(mute_, 1, 2);
  grid->addWidget(new QLabel("Усиление"), 2, 0);
  grid->addWidget(gain_, 2, 1);
  grid->setColumnStretch(1, 1);
}

void MainDialog::ApplyBlock(const QByteArray&, frame::SettingsSource) {
  const int channel = WantedChannel();
  Take(channel);
  if (!channels().HasForeign()) {
    reader().Pause();
  } else if (player_.Start(channel, played_)) {
    ShowPlayed();
  } else {
    output_failed_.Ring();
  }
}

void MainDialog::OnServerModify(int) {
  const int channel = WantedChannel();
  if (channels()[channel].Signal() != played_.Signal() || !reader().IsRunning()) return Restart();
  Take(channel);
  ShowPlayed();
}

int MainDialog::WantedChannel() const {
  const std::optional<int> in_record = channels().IsRecord() ? channels().Locate(played_.Ref()) : std::nullopt;
  if (in_record && played_.from_record) return *in_record;
  if (const std::optional<int> chosen = channels().Locate(chosen_.Ref())) return *chosen;
  const int stand_in = channels().StandIn(channel_->Channel());
  const bool is_input = !channels()[stand_in].is_result && !channels()[stand_in].is_away;
  if (chosen_.id == frame::kUnknownChannelId && is_input) return stand_in;
  return channels().Locate(played_.Ref()).value_or(stand_in);
}

void MainDialog::Take(int channel) {
  channel_->SetChannel(channel);
  played_ = channels()[channel];
  // The demonstration and other programs' results stand in for modules that are still to come.
  const bool is_choice = chosen_.id == frame::kUnknownChannelId ? !played_.is_demonstration && !played_.is_result
                                                                : channels().Locate(chosen_.Ref()) == channel;
  if (is_choice && !played_.from_record) chosen_ = played_;
}

void MainDialog::KeepChosen(frame::ChannelList& present) const {
  const bool is_known = chosen_.id != frame::kUnknownChannelId && !present.IsRecord();
  if (is_known && !present.Locate(chosen_.Ref())) present.Keep(chosen_);
}

void MainDialog::ShowPlayed() {
  setWindowTitle(QString(kProgram.title) + " - " + played_.Title());
}

void MainDialog::Restart() {
  // Else the window would wait for an output that has stopped taking samples.
  player_.Interrupt();
  Reconfigure();
}

void MainDialog::TakeLoudness() {
  player_.SetLoudness(LoudnessOf(volume_->value(), gain_->value(), mute_->isChecked()));
}

void MainDialog::ShowOutputFailure() {
  setWindowTitle(QString("%1 (%2)").arg(kProgram.title, *output_name_));
  IsHosted() ? ReportError(failure_->text()) : failure_->show();
}

}  // namespace qelora::listener
