#pragma once

#include "frame/result_channel.h"
#include "measurements/Encoder/edge_counter.h"
#include "measurements/Encoder/face.h"
#include "measurements/Encoder/settings.h"
#include "measurements/common/meter.h"

namespace qelora::encoder {

/// A read-out's text: four decimals from 1 to 100, one fewer for each decade above, and up to seven below.
QString FormatAdaptive(double value);

/// Shows the position and speed of an incremental encoder, and publishes those that are asked for.
class MainDialog : public measurements::Meter<Settings, Reading> {
 public:
  MainDialog();

 private:
  void SetDefaults(Settings& settings) override;
  void Validate(Settings& settings) const override { encoder::Validate(settings.parameters, channels()); }
  void CollectSettings(Settings& settings) override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  Reading Measure(frame::Block& block) override;
  void ShowReading(const Reading& reading) override;
  void keyPressEvent(QKeyEvent* event) override;

  const Parameters& parameters() const { return settings().parameters; }
  void RecreateChannels();
  void DescribeChannels(const frame::ChannelInfo& phase_a);
  void StartCounting(const Parameters& previous, frame::SettingsSource source);
  void Reset();

  Face* face_;
  /// Those of the last reading.
  std::optional<dsp::Extremes<float>> levels_;

  EdgeCounter counter_;
  std::optional<frame::ResultChannel> position_channel_;
  std::optional<frame::ResultChannel> speed_channel_;
  double rate_hz_ = 0;
  /// Where the first block that has not been counted ends; empty before the first one.
  std::optional<double> next_end_s_;
};

}  // namespace qelora::encoder
