#pragma once

#include <QDateTime>
#include <QStringList>

#include "qxadc/card_records.h"
#include "registration/autolog/setup/generator.h"
#include "registration/autolog/setup/recording_parameters.h"

namespace qelora::autolog {

/// A channel of the recorder, as the data server describes it.
struct RecorderChannel {
  ChannelCalibration calibration = {};
  int input = 0;
  double max_level = 0;
};

/// All that the choice of recording parameters starts from.
struct RecorderSetup {
  int type = 0;
  std::vector<RecorderChannel> channels = {};
  double rate_hz = 0;
  std::int64_t free_kb = 0;
  int digital_lines = 0;
  std::uint32_t output_enable_mask = 0;
  DacFacts dac = {};
  RecordingParameters parameters = {};
  std::optional<qxadc::ConfigBlock> block = {};  ///< Of type 12.

  /// The nearest one that exists; a blank one for a recorder without channels.
  RecorderChannel Channel(int index) const;
  QStringList ChannelNames() const;
  double TotalRateHz() const { return rate_hz * channels.size(); }
  /// The time in which a recording fills the card, and the longest that may be asked for.
  double CapacitySeconds() const;
  std::uint32_t LimitDuration(double seconds) const;
};

/// The parameters as the user sees them: levels are in the channels' units.
struct RecordingPlan {
  double duration_s = 0;
  int delay_s = 0;
  bool starts_by_event = false;
  StartKind start_kind = StartKind::kDigital;
  int start_source = 0;
  int start_edge = 0;
  double start_level = 0;
  QDateTime start_time = {};
  bool records_secondary = false;
  bool repeats = false;
  bool tunes_by_gps = false;
  std::uint16_t data_options = 0;

  bool generates = false;
  Sine sine = {};

  struct LevelWatch {
    bool is_on = false;
    int channel = 0;
    int is_below = 0;
    double level = 0;
    int output_bit = -1;
    int active_level = 0;
  } watch = {};
};

RecordingPlan PlanOf(const RecorderSetup& setup);

/// The new config.par.
RecordingParameters ParametersFor(const RecordingPlan& plan, const RecorderSetup& setup);
/// The block of a recorder of type 12, with the plan put in.
qxadc::ConfigBlock BlockFor(const RecordingPlan& plan, const RecorderSetup& setup, qxadc::ConfigBlock block);

/// The lines that describe the recorder's channels and room.
QStringList DescribeRecorder(const RecorderSetup& setup);

}  // namespace qelora::autolog
