#pragma once

#include <QKeyEvent>
#include <QVBoxLayout>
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
/// `Settings` has a member `parameters`. `Counter` is the engine: it has `Configure(Parameters)`, `Reset()` and
/// `Reading Count(Signals)`, after which `Positions()` and `Speeds()` are the samples to publish.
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
    if (source == frame::SettingsSource::kPanel || !PublishesTheSame(previous.parameters, parameters())) {
      if (!this->PublishChannels(outputs_.Create(this->port(), parameters()))) this->RequestClose();
    }
    face_->ShowParameters(parameters());
    const frame::ChannelInfo& phase_a = this->channels()[parameters().channels[kPhaseA]];
    if (!phase_a.name.isEmpty()) this->setWindowTitle(caption_ + " - " + phase_a.name);
    outputs_.Describe(phase_a, parameters());
    StartCounting(previous.parameters, source);
  }

  void StartCounting(const Parameters& previous, frame::SettingsSource source) {
    counter_.Configure(parameters());
    const frame::ReadPlan plan{.channels = parameters().ChannelsInUse(),
                               .start = frame::StartRule::kPastSecond,
                               .accept = frame::Accept::kWithoutNan};
    const double previous_rate_hz = std::exchange(rate_hz_, this->MeasureBy(plan, source).rate_hz);
    if (!this->MayGoOn(source) || rate_hz_ != previous_rate_hz || !CountsTheSame(previous, parameters())) {
      counter_.Reset();
      next_end_s_.reset();
    } else if (next_end_s_ && previous.ChannelsInUse() != plan.channels) {
      // The reader has gone back to the last whole second, whose edges are in the count already.
      this->reader().SetTime(*next_end_s_);
    }
  }

  void OnUnitEvent(const unit::UnitCommand& command) override {
    if (command.code == kReset) return Reset();
    this->Edit([&](Settings& s) { ApplyCommand(command, s.parameters); });
  }

  Reading Measure(frame::Block& block) override {
    const Reading reading = counter_.Count({.a = block.samples.front(),
                                            .b = block.samples[parameters().use_b ? kPhaseB : kPhaseA],
                                            .mark = block.samples.back(),
                                            .rate_hz = block.shape.rate_hz,
                                            .continues = block.continues,
                                            .start = block.end - block.shape.length});
    outputs_.Put(block.end_s - reading.pending / block.shape.rate_hz, counter_.Positions(), counter_.Speeds());
    next_end_s_ = block.end_s + block.shape.step_s;
    return reading;
  }

  void ShowReading(const Reading& reading) override {
    levels_ = reading.levels;
    if (parameters().auto_threshold) face_->ShowMeasuredThresholds(levels_->max, levels_->min);
    face_->ShowValues(reading.position, reading.speed);
    this->unit().SendResult(reading.position);
  }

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
  /// Those of the last reading.
  std::optional<dsp::Extremes<float>> levels_;

  Counter counter_;
  MotionChannels outputs_;
  double rate_hz_ = 0;
  /// Where the first block that has not been counted ends; empty before the first one.
  std::optional<double> next_end_s_;
};

}  // namespace qelora::encoder
