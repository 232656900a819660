#pragma once

#include "formats/signal_header.h"
#include "registration/autolog/conversion/calibration.h"
#include "registration/autolog/conversion/rate_lines.h"
#include "registration/autolog/conversion/time_axis.h"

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
  float shift = 0;  ///< Subtracted, as the server does.

  double UnitsPerCount() const { return formats::UnitsPerCount(volts_per_step, gain, sense, amplification); }
};

ChannelScale ScaleOf(const RecorderValues& recorder, const CardFileHeader& header, int channel,
                     const ChannelCalibration& calibration);

float ComputeMaxLevel(int type, double volts_per_step, float sense);

/// By the file's header. The computer's time stands in for one that is not set.
Moment StartOf(int type, const CardFileHeader& header);

/// The bytes of a channel's .anp file.
QByteArray FormatChannelHeader(const RecorderValues& recorder, int channel, const ChannelCalibration& calibration,
                               const ChannelScale& scale, const RateLines& rate, Moment start);

}  // namespace qelora::autolog
