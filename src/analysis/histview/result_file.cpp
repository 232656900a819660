#include "analysis/histview/result_file.h"

#include <cmath>
#include <limits>
#include <string>

#include "analysis/histview/settings.h"
#include "formats/dtu_reader.h"
#include "frame/result_file.h"
#include "platform/decimal_text.h"
#include "platform/files.h"
#include "platform/numbers.h"

namespace qelora::histview {
namespace {

constexpr int kHeaderLines = 6;

}  // namespace

QString TableText(const Distribution& result, const TableFacts& facts) {
  QString captions = "столбец\tГистограмма";
  QString units = facts.unit.value_or(kBitUnit) + "\t ";
  std::vector<const std::vector<float>*> columns{&result.histogram};
  for (const int law : {kNormal, kHarmonic, kChiSquare}) {
    if (result.curves[law].empty()) continue;
    captions += QString("\t") + kCurveNames[law];
    units += "\t ";
    columns.push_back(&result.curves[law]);
  }
  // Readers would take a unit such as "1" or "-" for the first row.
  if (!formats::IsTableTextLine(units.toStdString())) units.prepend(QChar::Nbsp);

  QStringList header{kProgram.title, facts.channel, frame::DateLine(facts.time), frame::TimeLine(facts.time),
                     captions,       units};
  // A million rows by codes, while the window waits.
  std::string rows;
  for (int i = 0; i < result.axis.columns; ++i) {
    const double edge = result.axis.Offset(i) * result.axis.Width();
    if (facts.unit) {
      platform::AppendDecimal(rows, edge);
    } else {
      rows += std::to_string(std::lrint(edge));
    }
    for (const std::vector<float>* values : columns) platform::AppendDecimal(rows += '\t', (*values)[i]);
    rows += '\n';
  }
  return header.replaceInStrings("\n", " ").join('\n') + '\n' + QString::fromLatin1(rows);
}

std::optional<std::vector<float>> ReadReference(const QString& path, int columns) {
  const std::optional<QStringList> lines = platform::ReadTextLines(path, platform::TextEncoding::kUtf8);
  if (!lines) return std::nullopt;
  std::vector<float> curve(columns);
  for (int i = 0; i < columns && kHeaderLines + i < lines->size(); ++i) {
    const std::vector<double> numbers = platform::LeadingNumbers(lines->at(kHeaderLines + i));
    if (numbers.size() >= 2 && std::abs(numbers[1]) <= std::numeric_limits<float>::max()) {
      curve[i] = static_cast<float>(numbers[1]);
    }
  }
  return curve;
}

}  // namespace qelora::histview
