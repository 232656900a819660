#pragma once

#include <QKeyEvent>
#include <QVBoxLayout>
#include <array>
#include <cstdint>
#include <optional>
#include <utility>

#include "measurements/common/meter.h"
#include "measurements/encoder_common/counting.h"
#include "measurements/encoder_common/face.h"
#include "measurements/encoder_common/motion_channels.h"
#include "platform/text.h"

namespace qelora::encoder {

/// Shows the position and speed of an incremental encoder, and publishes those that are asked for.
///
/// `Settings` has a member `parameters`. `Counter` is the engine: it has `Configure(Parameters)`, `Reset()`,
/// `LosePosition()` and `Reading Count(Signals)`, after which `Positions()` and `Speeds()` are the samples to publish.
template <typename Settings, typename Counter>
class CounterDialog : public measurements::Meter<Settings, Reading> {
  using Base = measurements::Meter<Settings, Reading>;

 protected:
  CounterDialog(const frame::ProgramInfo& program, const Wording& wording)
      : Base(program), caption_(wording.caption), face_(new Face(this->port(), wording)) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(face_);
    this->connect(face_, &Face::Commanded, this, &CounterDialog::OnUnitEvent);
    this->connect(face_, &Face::UnitEdited, this, [this](const QString& unit) {
      this->Edit([&](Settings& s) { platform::WriteField(s.parameters.unit, unit); });
    });
  }

 private:
  const Parameters& parameters() const { return this->settings().parameters; }

  void SetDefaults(Settings& settings) override {
    // A host may send thresholds alone, and means them to count.
    settings.parameters.auto_threshold = !this->IsHosted();
    // A user's first start leaves the unit for them to choose.
    if (this->start_mode() == frame::StartMode::kNormal) return;
    platform::WriteField(settings.parameters.unit, QString(kRevolutions));
  }

  void Validate(Settings& settings) const override { encoder::Validate(settings.parameters); }

  void CollectSettings(Settings& settings) override {
    if (!settings.parameters.auto_threshold || !levels_) return;
    settings.parameters.upper_threshold = levels_->max;
    settings.parameters.lower_threshold = levels_->min;
  }

  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override {
    if (parameters().auto_threshold && !previous.parameters.auto_threshold) levels_.reset();
    if (source == frame::SettingsSource::kPanel || !PublishesTheSame(previous.parameters, parameters())) {
      if (!this->PublishChannels(outputs_.Create(this->port(), parameters()))) this->RequestClose();
    }
    face_->ShowParameters(parameters());
    const frame::ChannelInfo& phase_a = this->channels()[parameters().channels[kPhaseA]];
    if (!phase_a.name.isEmpty()) this->setWindowTitle(caption_ + " - " + phase_a.Title());
    outputs_.Describe(phase_a, parameters());
    StartCounting(previous.parameters, source);
  }

  void StartCounting(const Parameters& previous, frame::SettingsSource source) {
    counter_.Configure(parameters());
    const frame::ReadPlan plan{.channels = parameters().ChannelsInUse(),
                               .start = frame::StartRule::kPastSecond,
                               .accept = frame::Accept::kWithoutNan};
    const bool has_same_inputs = TakeInputs();
    const bool may_go_on = this->MayGoOn(source);
    const bool counts_on = may_go_on && has_same_inputs && CountsTheSame(previous, parameters());
    const bool reads_on = this->GoesOn(plan, source);
    const double previous_rate_hz = std::exchange(rate_hz_, this->MeasureBy(plan, source).rate_hz);
    if (!counts_on || rate_hz_ != previous_rate_hz) {
      // The user's choice begins a new count. A module that comes back may have missed some of the old one.
      const bool is_interrupted = may_go_on && source == frame::SettingsSource::kServer && next_end_;
      is_interrupted ? counter_.LosePosition() : counter_.Reset();
      next_end_.reset();
    } else if (next_end_ && !reads_on) {
      // The reader has gone back to the last whole second, whose edges are in the count already.
      this->reader().SetTime(dataport::TimeOfSample(*next_end_, rate_hz_));
    }
  }

  /// Whether the signals in use are the same as before, wherever they stand in the list now.
  bool TakeInputs() {
    const bool in_use[kInputCount] = {true, parameters().use_b != 0, parameters().use_mark != 0};
    bool same = true;
    for (int input = 0; input < kInputCount; ++input) {
      if (!in_use[input]) continue;
      const dataport::ChannelRef now = this->channels()[parameters().channels[input]].Ref();
      same = same && inputs_[input].value_or(now) == now;
      inputs_[input] = now;
    }
    return same;
  }

  void OnUnitEvent(const unit::UnitCommand& command) override {
    if (command.code == kReset) return Reset();
    this->Edit([&](Settings& s) { ApplyCommand(command, s.parameters); });
  }

  Reading Measure(frame::Block& block) override {
    // Whatever passed in a gap was not counted.
    if (block.end != next_end_.value_or(block.end)) counter_.LosePosition();
    next_end_ = block.end + block.shape.step;
    const Reading reading = counter_.Count({.a = block.samples.front(),
                                            .b = block.samples[parameters().use_b ? kPhaseB : kPhaseA],
                                            .mark = block.samples.back(),
                                            .rate_hz = block.shape.rate_hz,
                                            .continues = block.continues,
                                            .start = block.end - block.shape.length,
                                            .a_levels = block.levels.front(),
                                            .mark_levels = block.levels.back()});
    outputs_.Put(block.end_s - reading.pending / block.shape.rate_hz, counter_.Positions(), counter_.Speeds());
    return reading;
  }

  void ShowReading(const Reading& reading) override {
    levels_ = reading.levels;
    if (parameters().auto_threshold) face_->ShowMeasuredThresholds(levels_->max, levels_->min);
    face_->ShowValues(reading.position, reading.speed);
    this->unit().SendResult(reading.position);
  }

  void ClearReading() override { face_->ClearValues(); }

  void keyPressEvent(QKeyEvent* event) override {
    if (event->key() == Qt::Key_Escape) return Reset();
    Base::keyPressEvent(event);
  }

  void Reset() {
    const frame::CCustomQelThread::Hold hold(this->reader());
    counter_.Reset();
  }

  const QString caption_;
  Face* face_;
  /// Those of the last reading, but none from before the automatic thresholds were switched on.
  std::optional<dsp::Extremes<float>> levels_;

  Counter counter_;
  MotionChannels outputs_;
  std::array<std::optional<dataport::ChannelRef>, kInputCount> inputs_;
  double rate_hz_ = 0;
  /// The sample at which the first block that has not been counted ends; empty before the first one.
  std::optional<std::int64_t> next_end_;
};

}  // namespace qelora::encoder
