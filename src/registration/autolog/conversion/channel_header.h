#pragma once

#include <QDateTime>

#include "registration/autolog/conversion/calibration.h"
#include "registration/autolog/conversion/rate_lines.h"

namespace qelora::autolog {

/// What a conversion must know of the recorder.
struct RecorderValues {
  int type = 0;
  double volts_per_step = 0;
  double base_hz = 0;
  int serial = 0;
};

/// How a channel's counts become physical values.
struct ChannelScale {
  double volts_per_step = 0;
  float gain = 1;
  float amplification = 1;
  float sense = 1;
  float shift = 0;

  /// Units per count. A term that is 0 counts as 1.
  double Factor() const;
};

ChannelScale ScaleOf(const RecorderValues& recorder, const CardFileHeader& header, int channel,
                     const ChannelCalibration& calibration);

float ComputeMaxLevel(int type, double volts_per_step, float sense);

struct SignalStart {
  /// What the local calendar and clock read, kept as UTC so that sums know no daylight saving.
  QDateTime reading;
  /// As the recorder gave them; a start that has been moved has only the reading's milliseconds.
  std::optional<int> microseconds = {};
};

/// The computer's time stands in for one that is not set.
SignalStart StartOf(int type, const CardFileHeader& header);

/// The bytes of a channel's .anp file.
QByteArray FormatChannelHeader(const RecorderValues& recorder, int channel, const ChannelCalibration& calibration,
                               const ChannelScale& scale, const RateLines& rate, const SignalStart& start);

}  // namespace qelora::autolog
