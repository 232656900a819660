#include "registration/autolog/conversion/channel_header.h"

#include <QDateTime>
#include <cmath>

#include "formats/one_line.h"
#include "platform/numbers.h"
#include "qxadc/device_type.h"
#include "registration/autolog/conversion/number_text.h"

namespace qelora::autolog {
namespace {

/// With the fraction of the second where there is one.
QString TimeText(int type, std::chrono::microseconds fraction, const QTime& time) {
  const QString text = QString::asprintf("%2d:%02d:%02d", time.hour(), time.minute(), time.second());
  const bool is_whole = type != qxadc::kTypeMossa && fraction.count() == 0;
  return is_whole ? text : text + QString::asprintf(".%06d", static_cast<int>(fraction.count()));
}

}  // namespace

ChannelScale ScaleOf(const RecorderValues& recorder, const CardFileHeader& header, int channel,
                     const ChannelCalibration& calibration) {
  using namespace qxadc;
  constexpr float kStandInSense = 0.0001f;
  const int type = recorder.type;
  const float own_step = header.VoltsPerStep(channel);
  const bool has_gain = type == kTypeKalda2 || type == kTypeNerva;
  const bool is_amplified = HasAmplification(type) && channel < std::ssize(header.amplification);
  return {.volts_per_step = type == kTypeLirra ? header.common_volts_per_step
                            : own_step != 0    ? own_step
                                               : recorder.volts_per_step,
          .gain = has_gain ? std::pow(10.0f, static_cast<float>(header.GainExponent(channel))) : 1,
          .amplification = is_amplified ? header.amplification[channel] : 1,
          .sense = calibration.sense != 0 ? calibration.sense : kStandInSense,
          .shift = calibration.shift};
}

float ComputeMaxLevel(int type, double volts_per_step, float sense) {
  const double counts = HasWideSamples(type) ? 0x1p32 : 0x1p16;
  if (type == qxadc::kTypeNerva) return static_cast<float>(counts * volts_per_step * 4) / sense;
  return static_cast<float>(counts * (volts_per_step / sense) * 0.5);
}

Moment StartOf(int type, const CardFileHeader& header) {
  using namespace std::chrono;
  constexpr std::uint32_t kLastMicrosecond = 999'999;
  if (header.start_s == 0) return floor<seconds>(system_clock::now());
  const int fraction_us = type == qxadc::kTypeMossa ? std::min(+header.start_us, kLastMicrosecond) : 0;
  return Moment(seconds(header.start_s) + microseconds(fraction_us));
}

QByteArray FormatChannelHeader(const RecorderValues& recorder, int channel, const ChannelCalibration& calibration,
                               const ChannelScale& scale, const RateLines& rate, Moment start) {
  using namespace std::chrono;
  using platform::FormatNumber;
  const auto start_us = round<microseconds>(start);
  const auto start_s = floor<seconds>(start_us);
  const QDateTime local = QDateTime::fromSecsSinceEpoch(start_s.time_since_epoch().count());
  return formats::EncodeSignalHeader(
      calibration.name, {{"COMMENT", {}},
                         {"GAIN", FormatNumber(u"%f", scale.gain)},
                         {"ABSVOLT", FormatNumber(u"%lg", scale.volts_per_step)},
                         {"FRQ", rate.frq},
                         {"TMI", "0"},
                         {"FRL", "0.00 "},
                         {"FRH", rate.frh},
                         {"FORMAT", "f2"},
                         {"START", TimeText(recorder.type, start_us - start_s, local.time())},
                         {"DATE", local.toString("dd-MM-yyyy")},
                         {"CHANNEL", QString::asprintf("%d\tTypeAdc %d\tNumberAdc 0\tSerial %d", channel + 1,
                                                       recorder.type, recorder.serial)},
                         {"CONVERT", formats::OneLine(calibration.unit)},
                         {"SENSE", FormatNumber(u"%g", scale.sense)},
                         {"AMPL", FormatNumber(u"%f", scale.amplification)},
                         {"MAXLEVEL", LevelText(ComputeMaxLevel(recorder.type, scale.volts_per_step, scale.sense))},
                         {"DC", LevelText(scale.shift)},
                         {"REFER", LevelText(calibration.reference)},
                         {"AFCH", "0"}});
}

}  // namespace qelora::autolog
