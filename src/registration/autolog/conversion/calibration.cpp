#include "registration/autolog/conversion/calibration.h"

#include "formats/one_line.h"
#include "platform/files.h"
#include "platform/numbers.h"

namespace qelora::autolog {

QByteArray FormatCalibration(std::span<const ChannelCalibration> channels) {
  QString text;
  for (const auto& [name, unit, sense, shift, reference] : channels) {
    text += formats::OneLine(name) + '\n' + formats::OneLine(unit) + '\n' +
            platform::FormatNumbers(u"%g\n%g\n%g\n", {sense, shift, reference});
  }
  return platform::EncodeTextFile(text, platform::TextEncoding::kAnsi);
}

std::vector<ChannelCalibration> ParseCalibration(const QByteArray& bytes, int channels) {
  constexpr int kLongestLine = 299;
  const QStringList lines = platform::DecodeTextFile(bytes).split('\n');
  int next = 0;
  const auto text = [&] { return lines.value(next++).left(kLongestLine); };
  const auto number = [&] { return static_cast<float>(platform::LeadingNumber(text()).value_or(0)); };
  std::vector<ChannelCalibration> calibration(channels);
  for (ChannelCalibration& channel : calibration) channel = {text(), text(), number(), number(), number()};
  return calibration;
}

}  // namespace qelora::autolog
