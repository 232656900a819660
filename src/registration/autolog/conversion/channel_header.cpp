#include "registration/autolog/conversion/channel_header.h"

#include <cmath>

#include "formats/one_line.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "qxadc/device_type.h"
#include "registration/autolog/conversion/number_text.h"

namespace qelora::autolog {
namespace {

QString StartLine(int type, const SignalStart& start) {
  const QTime time = start.reading.time();
  const QString line = QString::asprintf("START %2d:%02d:%02d", time.hour(), time.minute(), time.second());
  if (type != qxadc::kTypeMossa) return line;
  return line + (start.microseconds ? QString::asprintf(".%06d", *start.microseconds)
                                    : QString::asprintf(".%03d   ", time.msec()));
}

}  // namespace

double ChannelScale::Factor() const {
  const auto or_one = [](double term) { return term != 0 ? term : 1; };
  return or_one(volts_per_step) / or_one(gain) / or_one(sense) / or_one(amplification);
}

ChannelScale ScaleOf(const RecorderValues& recorder, const CardFileHeader& header, int channel,
                     const ChannelCalibration& calibration) {
  using namespace qxadc;
  constexpr float kStandInSense = 0.0001f;
  const int type = recorder.type;
  const float own_step = header.VoltsPerStep(channel);
  const bool has_gain = type == kTypeKalda2 || type == kTypeNerva;
  const bool is_amplified = type != kTypeOltra && !HasWideSamples(type) && channel < std::ssize(header.amplification);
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

SignalStart StartOf(int type, const CardFileHeader& header) {
  constexpr std::uint32_t kLastMicrosecond = 999'999;
  const QDateTime local =
      QDateTime::fromSecsSinceEpoch(header.start_s != 0 ? header.start_s : QDateTime::currentSecsSinceEpoch());
  const int microseconds = type == qxadc::kTypeMossa ? std::min(+header.start_us, kLastMicrosecond) : 0;
  return {QDateTime(local.date(), local.time(), Qt::UTC).addMSecs(microseconds / 1000), microseconds};
}

QByteArray FormatChannelHeader(const RecorderValues& recorder, int channel, const ChannelCalibration& calibration,
                               const ChannelScale& scale, const RateLines& rate, const SignalStart& start) {
  using platform::FormatNumber;
  const QStringList lines = {
      formats::OneLine(calibration.name),
      "COMMENT",
      FormatNumber(u"GAIN %f", scale.gain),
      FormatNumber(u"ABSVOLT %lg", scale.volts_per_step),
      rate.frq,
      "TMI 0",
      "FRL 0.00 ",
      rate.frh,
      "FORMAT f2",
      StartLine(recorder.type, start),
      "DATE " + start.reading.toString("dd-MM-yyyy"),
      QString::asprintf("CHANNEL %d\tTypeAdc %d\tNumberAdc 0\tSerial %d", channel + 1, recorder.type, recorder.serial),
      "CONVERT " + formats::OneLine(calibration.unit),
      FormatNumber(u"SENSE %g", scale.sense),
      FormatNumber(u"AMPL %f", scale.amplification),
      "MAXLEVEL " + LevelText(ComputeMaxLevel(recorder.type, scale.volts_per_step, scale.sense)),
      "DC " + LevelText(scale.shift),
      "REFER " + LevelText(calibration.reference),
      "AFCH 0",
  };
  return platform::EncodeTextFile(lines.join('\n') + '\n', platform::TextEncoding::kAnsi);
}

}  // namespace qelora::autolog
