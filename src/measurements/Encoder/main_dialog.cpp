#include "measurements/Encoder/main_dialog.h"

#include <QKeyEvent>
#include <algorithm>
#include <cmath>

#include "frame/value_format.h"
#include "platform/text.h"

namespace qelora::encoder {
namespace {

using frame::SettingsSource;

bool PublishesTheSame(const Parameters& one, const Parameters& other) {
  return one.publish_position == other.publish_position && one.publish_speed == other.publish_speed;
}

/// Whether a count that began under the one may go on under the other.
bool CountsTheSame(const Parameters& one, const Parameters& other) {
  return std::ranges::equal(one.channels, other.channels) && one.PositionUnit() == other.PositionUnit() &&
         PublishesTheSame(one, other);
}

frame::ReadPlan PlanFor(const Parameters& parameters) {
  return {.channels = parameters.ChannelsInUse(),
          .start = frame::StartRule::kPastSecond,
          .follow = frame::Follow::kLastMatch,
          .accept = frame::Accept::kWithoutNan};
}

}  // namespace

QString FormatAdaptive(double value) {
  constexpr frame::DecimalLadder kFromOne{.top = 100'000, .fewest = 0, .most = 4, .by_magnitude = true};
  // A tenth and a hundredth belong to the decade above them.
  constexpr frame::DecimalLadder kBelowOne{.top = 0.1 * (1 - 1e-12), .fewest = 5, .most = 7, .by_magnitude = true};
  return frame::FormatByMagnitude(value, std::abs(value) >= 1 ? kFromOne : kBelowOne);
}

MainDialog::MainDialog() : Meter(kProgram), face_(new Face(port())) {
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins({});
  layout->addWidget(face_);
  face_->ShowValues(FormatAdaptive(0), FormatAdaptive(0));
  connect(face_, &Face::Commanded, this, &MainDialog::OnUnitEvent);
  connect(face_, &Face::UnitEdited, this,
          [this](const QString& unit) { Edit([&](Settings& s) { platform::WriteField(s.parameters.unit, unit); }); });
}

void MainDialog::SetDefaults(Settings& settings) {
  // A user's first start leaves the unit for them to choose.
  if (start_mode() != frame::StartMode::kNormal) platform::WriteField(settings.parameters.unit, QString(kRevolutions));
}

void MainDialog::CollectSettings(Settings& settings) {
  if (!settings.parameters.auto_threshold || !levels_) return;
  settings.parameters.upper_threshold = levels_->max;
  settings.parameters.lower_threshold = levels_->min;
}

void MainDialog::OnApplyParameters(const Settings& previous, SettingsSource source) {
  if (source == SettingsSource::kPanel || !PublishesTheSame(previous.parameters, parameters())) RecreateChannels();
  face_->ShowParameters(parameters());
  const frame::ChannelInfo& phase_a = channels()[parameters().channels[kPhaseA]];
  if (!phase_a.name.isEmpty()) setWindowTitle(QString(kProgram.title) + " - " + phase_a.name);
  DescribeChannels(phase_a);
  StartCounting(previous.parameters, source);
}

void MainDialog::RecreateChannels() {
  position_channel_.reset();
  speed_channel_.reset();
  int count = 0;
  if (parameters().publish_position) position_channel_.emplace(port(), count++);
  if (parameters().publish_speed) speed_channel_.emplace(port(), count++);
  if (!PublishChannels(count)) RequestClose();
}

void MainDialog::DescribeChannels(const frame::ChannelInfo& phase_a) {
  constexpr float kLargestPosition = 1e8f;
  constexpr float kLargestSpeed = 1e6f;
  const auto describe = [&](auto& channel, const QString& title, const QString& unit, float max_level) {
    if (!channel) return;
    channel->DescribeAsResultOf(
        phase_a, {.title = title, .unit = unit, .max_level = max_level, .min_level = 0.01f, .reference = 0.001f});
  };
  describe(position_channel_, kPositionName, parameters().PositionUnit(), kLargestPosition);
  describe(speed_channel_, kSpeedName, parameters().SpeedUnit(), kLargestSpeed);
}

void MainDialog::StartCounting(const Parameters& previous, SettingsSource source) {
  counter_.Configure(parameters());
  const double previous_rate_hz = std::exchange(rate_hz_, MeasureBy(PlanFor(parameters()), source).rate_hz);
  if (!MayGoOn(source) || rate_hz_ != previous_rate_hz || !CountsTheSame(previous, parameters())) {
    counter_.Reset();
    next_end_s_.reset();
  } else if (next_end_s_ && previous.ChannelsInUse() != parameters().ChannelsInUse()) {
    // The reader has gone back to the last whole second, whose edges are in the count already.
    reader().SetTime(*next_end_s_);
  }
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  if (command.code == kReset) return Reset();
  Edit([&](Settings& s) { ApplyCommand(command, s.parameters); });
}

Reading MainDialog::Measure(frame::Block& block) {
  const Reading reading = counter_.Count({.a = block.samples.front(),
                                          .b = block.samples[parameters().use_b ? kPhaseB : kPhaseA],
                                          .mark = block.samples.back(),
                                          .rate_hz = block.shape.rate_hz,
                                          .continues = block.continues});
  if (position_channel_) position_channel_->Put(block.end_s, counter_.Positions());
  if (speed_channel_) speed_channel_->Put(block.end_s, counter_.Speeds());
  next_end_s_ = block.end_s + block.shape.step_s;
  return reading;
}

void MainDialog::ShowReading(const Reading& reading) {
  levels_ = reading.levels;
  if (parameters().auto_threshold) face_->ShowMeasuredThresholds(levels_->max, levels_->min);
  face_->ShowValues(FormatAdaptive(reading.position), FormatAdaptive(reading.speed));
  unit().SendResult(reading.position);
}

void MainDialog::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Escape) return Reset();
  Meter::keyPressEvent(event);
}

void MainDialog::Reset() {
  const frame::CCustomQelThread::Hold hold(reader());
  counter_.Reset();
}

}  // namespace qelora::encoder
