#include "analysis/common/readout_texts.h"

#include "platform/numbers.h"

namespace qelora::analysis {

QString PeakFrequencyText(double frequency_hz) {
  QString number = platform::FormatNumber(u"%f", frequency_hz);
  while (number.endsWith('0')) number.chop(1);
  if (number.endsWith('.')) number.chop(1);
  return number + " Гц";
}

QString ElapsedText(double elapsed_s) {
  return platform::FormatNumber(u"Ин=%5.1f с", elapsed_s);
}

}  // namespace qelora::analysis
