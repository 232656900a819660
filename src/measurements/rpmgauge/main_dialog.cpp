// The tachometer's measurement and remote commands. Its window is in main_dialog_controls.cpp.

#include "measurements/rpmgauge/main_dialog.h"

#include <algorithm>
#include <cmath>

#include "frame/value_format.h"

namespace qelora::rpmgauge {
namespace {

enum RemoteCode { kResetCounter = 2, kSetUnits = 13 };

enum ResultKind { kSpeed = 0, kRevolutions = 1 };

template <int kPair, std::int32_t GearPair::*kTeeth>
void SetTeeth(const unit::UnitCommand& command, Settings& settings) {
  settings.gears[kPair].*kTeeth = command.Integer();
}

const frame::RemoteFields<Settings> kRemoteFields{
    {0, &Settings::channel, &Settings::channel_id},
    {3, SetTeeth<0, &GearPair::driving_teeth>},
    {4, SetTeeth<1, &GearPair::driving_teeth>},
    {5, SetTeeth<2, &GearPair::driving_teeth>},
    {6, SetTeeth<0, &GearPair::driven_teeth>},
    {7, SetTeeth<1, &GearPair::driven_teeth>},
    {8, SetTeeth<2, &GearPair::driven_teeth>},
    {9, &Settings::auto_threshold},
    {10, &Settings::upper_threshold},
    {11, &Settings::lower_threshold},
    {12, &Settings::multiplier},
    {14, &Settings::count_channel},
};

/// A ring holds little more than a second of a fast channel, so that is read in parts.
int BlocksInSecond(double rate_hz) {
  constexpr double kLongestBlock = 50'000;
  return std::max(1, static_cast<int>(std::ceil(rate_hz / kLongestBlock)));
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
  const Settings working = settings();  // A copy: in `EditWithoutApply` the two are one object.
  rpmgauge::Validate(wanted, working, channels());
}

void MainDialog::OnApplyParameters(const Settings& previous, frame::SettingsSource source) {
  if (source != frame::SettingsSource::kDefaults) {
    for (const QString& line : DescribeChanges(previous, settings(), channels())) ReportMessage(line);
  }
  if (const bool wanted = settings().count_channel; wanted != publishes_count_) {
    publishes_count_ = wanted;
    PublishChannels(publishes_count_ ? 2 : 1);
  }
  DescribeOutputs();
  if (source == frame::SettingsSource::kServer && GoesOn(Plan(), source)) {
    MeasureBy(Plan(), source);
  } else {
    Restart();
  }
  ShowSettings();
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  if (command.code == kSetUnits) return ChangeUnitsKeepingCount(Units{command.Integer()});
  if (command.code == kResetCounter) return RequestApply(CollectedSettings());
  Obey(kRemoteFields, command);
}

std::optional<Reading> MainDialog::Measure(frame::Block& block) {
  const frame::ChannelLevels levels = block.levels[0];
  const std::optional<Reading> reading = tachometer_.Take(block.samples[0], block.continues, levels.max, levels.min);
  if (!reading) return reading;
  published_speed_.PutConstant(block.end_s, samples_in_reading_, reading->speed_hz * seconds_per_unit_);
  if (publishes_count_) published_count_.PutConstant(block.end_s, samples_in_reading_, reading->revolutions);
  return reading;
}

void MainDialog::ShowReading(const std::optional<Reading>& reading) {
  if (!reading) return;
  has_reading_ = true;
  EditWithoutApply([&](Settings& s) {
    s.speed = reading->speed_hz * seconds_per_unit_;
    s.revolutions = reading->revolutions;
    if (!s.auto_threshold || !reading->thresholds) return;
    s.upper_threshold = reading->thresholds->upper;
    s.lower_threshold = reading->thresholds->lower;
  });
  dial_->SetCurrValue(settings().speed);
  ShowCountAndThresholds();
  unit().SendResult(settings().speed, kSpeed);
  unit().SendResult(settings().revolutions, kRevolutions);
}

void MainDialog::ClearReading() {
  has_reading_ = false;
  dial_->SetCurrValue(0);
  ShowCountAndThresholds();
}

frame::ReadPlan MainDialog::Plan() const {
  return {.channels = {settings().channel},
          .step_s = 1.0 / BlocksInSecond(channels()[settings().channel].rate_hz),
          .start = frame::StartRule::kSecond,
          .accept = frame::Accept::kWithoutNan};
}

void MainDialog::Restart() {
  const frame::BlockShape shape = MeasureAnew(Plan());
  samples_in_reading_ = shape.length * BlocksInSecond(shape.rate_hz);
  Tachometer::Setup setup{.rate_hz = shape.rate_hz,
                          .length = static_cast<std::size_t>(samples_in_reading_),
                          .revolutions_per_pulse = settings().ratio};
  const dsp::Thresholds typed{settings().lower_threshold, settings().upper_threshold};
  if (!settings().auto_threshold && (typed.lower != 0 || typed.upper != 0)) setup.thresholds = typed;
  tachometer_ = Tachometer(setup);
  EditWithoutApply([this](Settings& s) {
    s.block_size = samples_in_reading_;
    s.speed = s.revolutions = 0;
  });
  const frame::Digits digits = frame::DigitsFor(shape.rate_hz, shape.rate_hz / samples_in_reading_);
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
