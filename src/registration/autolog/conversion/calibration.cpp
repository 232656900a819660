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

std::vector<ChannelCalibration> ParseCalibration(const QByteArray& bytes) {
  constexpr int kLongestLine = 299;
  constexpr qsizetype kChannelLines = 5;
  QStringList lines = platform::DecodeTextFile(bytes).split('\n');
  if (lines.back().isEmpty()) lines.removeLast();
  const auto number = [](const QString& text) {
    return static_cast<float>(platform::LeadingNumber(text.left(kLongestLine)).value_or(0));
  };
  std::vector<ChannelCalibration> channels;
  for (qsizetype at = 0; at + kChannelLines <= lines.size(); at += kChannelLines) {
    channels.push_back({lines[at].left(kLongestLine), lines[at + 1].left(kLongestLine), number(lines[at + 2]),
                        number(lines[at + 3]), number(lines[at + 4])});
  }
  return channels;
}

ChannelCalibration UnknownChannel(int channel) {
  return {.name = QString("Sig_1_%1").arg(channel + 1), .unit = "mV", .sense = 0.001f, .reference = 0.001f};
}

}  // namespace qelora::autolog
