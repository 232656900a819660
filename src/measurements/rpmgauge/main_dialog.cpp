// The tachometer's measurement and remote commands. Its window is in main_dialog_controls.cpp.

#include "measurements/rpmgauge/main_dialog.h"

#include "frame/value_format.h"

namespace qelora::rpmgauge {
namespace {

enum RemoteCode {
  kSetChannel = 0,
  kResetCounter = 2,
  kSetDrivingTeeth = 3,  ///< and the next two, for the other pairs
  kSetDrivenTeeth = 6,   ///< likewise
  kSetAutoThreshold = 9,
  kSetUpperThreshold = 10,
  kSetLowerThreshold = 11,
  kSetMultiplier = 12,
  kSetUnits = 13,
  kSetCountChannel = 14,
};

enum ResultKind { kSpeed = 0, kRevolutions = 1 };

/// False when the command is not one that sets a field.
bool SetField(Settings& settings, const unit::UnitCommand& command) {
  const int code = command.code;
  if (code >= kSetDrivingTeeth && code < kSetDrivingTeeth + kGearPairs) {
    settings.gears[code - kSetDrivingTeeth].driving_teeth = command.Integer();
  } else if (code >= kSetDrivenTeeth && code < kSetDrivenTeeth + kGearPairs) {
    settings.gears[code - kSetDrivenTeeth].driven_teeth = command.Integer();
  } else if (code == kSetChannel) {
    settings.channel = command.Integer();
  } else if (code == kSetAutoThreshold) {
    settings.auto_threshold = command.Integer();
  } else if (code == kSetUpperThreshold) {
    settings.upper_threshold = command.value;
  } else if (code == kSetLowerThreshold) {
    settings.lower_threshold = command.value;
  } else if (code == kSetMultiplier) {
    settings.multiplier = command.Integer();
  } else if (code == kSetCountChannel) {
    settings.count_channel = command.Integer();
  } else {
    return false;
  }
  return true;
}

}  // namespace

QString UnitsText(Units units) {
  return units == Units::kPerMinute ? "об./мин" : "об./сек";
}

MainDialog::MainDialog() : Meter(kProgram) {
  LayOut();
}

void MainDialog::Validate(Settings& wanted) const {
  wanted.header.word = InstanceNumber();
  rpmgauge::Validate(wanted, Settings(settings()), channels());
}

void MainDialog::OnApplyParameters(const Settings& previous, frame::SettingsSource source) {
  if (source != frame::SettingsSource::kDefaults) {
    for (const QString& line : DescribeChanges(previous, settings(), channels())) ReportMessage(line);
  }
  if (const bool wanted = settings().count_channel; wanted != publishes_count_) {
    publishes_count_ = wanted;
    Reconnect({.virtual_channels = publishes_count_ ? 2 : 1});
    EditWithoutApply([](Settings&) {});  // The channel may have moved in the list.
  }
  DescribeOutputs();
  Restart();
  ShowSettings();
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  if (command.code == kSetUnits) return ChangeUnitsKeepingCount(Units{command.Integer()});
  Settings wanted = settings();
  if (SetField(wanted, command) || command.code == kResetCounter) RequestApply(wanted);
}

void MainDialog::OnServerModify(int reason) {
  // Applying the settings costs the count, so only a change that touches the channel does it.
  const frame::ChannelInfo& channel = channels()[settings().channel];
  const bool is_same_channel = channel.id == settings().channel_id && channel.rate_hz == shape_.rate_hz;
  if (reason == server::kListRebuilt || !is_same_channel) Reconfigure();
}

Reading MainDialog::Measure(frame::Block& block) {
  const int channel = block.channels[0];
  const Reading reading = tachometer_.Take(block.samples[0], port().MaxLevel(channel), port().MinLevel(channel));
  if (reading.overlap) reader().SetBlockSize(shape_.length + *reading.overlap);
  published_speed_.PutConstant(block.end_s, shape_.step, reading.speed_hz * seconds_per_unit_);
  if (publishes_count_) published_count_.PutConstant(block.end_s, shape_.step, reading.revolutions);
  return reading;
}

void MainDialog::ShowReading(const Reading& reading) {
  EditWithoutApply([&](Settings& s) {
    s.speed = reading.speed_hz * seconds_per_unit_;
    s.revolutions = reading.revolutions;
    if (!reading.thresholds) return;
    s.upper_threshold = reading.thresholds->upper;
    s.lower_threshold = reading.thresholds->lower;
  });
  dial_->SetCurrValue(settings().speed);
  ShowCountAndThresholds();
  unit().SendResult(settings().speed, kSpeed);
  unit().SendResult(settings().revolutions, kRevolutions);
}

void MainDialog::Restart() {
  // As for a change of the server: every edit starts the measurement anew.
  shape_ = MeasureBy({.channels = {settings().channel},
                      .step_s = 1,
                      .start = frame::StartRule::kSecond,
                      .accept = frame::Accept::kWithoutNan},
                     frame::SettingsSource::kServer);
  Tachometer::Setup setup{
      .rate_hz = shape_.rate_hz, .step_s = shape_.step_s, .revolutions_per_pulse = settings().ratio};
  if (!settings().auto_threshold) setup.thresholds = {settings().lower_threshold, settings().upper_threshold};
  tachometer_ = Tachometer(setup);
  EditWithoutApply([this](Settings& s) {
    s.block_size = shape_.length;
    s.speed = s.revolutions = 0;
  });
  const frame::Digits digits = frame::DigitsFor(shape_.rate_hz, shape_.rate_hz / shape_.length);
  dial_->Format(digits.Width(), digits.decimals);
}

void MainDialog::DescribeOutputs() {
  constexpr double kMinute = 60;
  constexpr float kMostRevolutions = 1u << 31;
  const frame::ChannelInfo& channel = channels()[settings().channel];
  seconds_per_unit_ = settings().units == Units::kPerMinute ? kMinute : 1;
  published_speed_.DescribeAsResultOf(channel,
                                      {.title = kProgram.title,
                                       .unit = UnitsText(settings().units),
                                       .max_level = static_cast<float>(channel.rate_hz / 2 * seconds_per_unit_),
                                       .min_level = 0.001f});
  if (!publishes_count_) return;
  published_count_.DescribeAsResultOf(
      channel,
      {.title = QString(kProgram.title) + " обороты", .unit = {}, .max_level = kMostRevolutions, .min_level = 0.01f});
}

void MainDialog::ChangeUnitsKeepingCount(Units units) {
  const frame::CCustomQelThread::Hold hold(reader());
  EditWithoutApply([&](Settings& s) { s.units = units; });
  DescribeOutputs();
  units_->setCurrentIndex(static_cast<int>(settings().units));
}

}  // namespace qelora::rpmgauge
