#include "analysis/thdgauge/report.h"

#include <cmath>

#include "analysis/thdgauge/settings.h"
#include "frame/result_file.h"
#include "platform/decimal_text.h"
#include "platform/numbers.h"

namespace qelora::thdgauge {
namespace {

using platform::FormatNumber;

TableRow RowOf(const QString& name, double frequency_hz, double ratio, bool decibels) {
  return {name, FormatNumber(u"%.2f", frequency_hz),
          FormatNumber(decibels ? u"%.2fдБ" : u"%5.3f%%", ShownLevel(ratio, decibels))};
}

QString ValuesOf(const TableRow& row) {
  constexpr int kCellWidth = 12;
  return row.frequency.rightJustified(kCellWidth) + "Гц" + row.level.rightJustified(kCellWidth);
}

}  // namespace

double ShownLevel(double ratio, bool decibels) {
  if (!decibels || std::isnan(ratio)) return 100 * ratio;
  return ratio > 0 ? 20 * std::log10(ratio) : 0;
}

std::vector<TableRow> HarmonicRows(const Distortion& result, bool decibels) {
  std::vector<TableRow> rows;
  for (const Harmonic& harmonic : result.harmonics) {
    if (rows.size() == kListedHarmonics) break;
    rows.push_back(RowOf(QString::number(harmonic.number), harmonic.frequency_hz, harmonic.level, decibels));
  }
  return rows;
}

TableRow CoefficientRow(const Distortion& result, bool decibels) {
  return RowOf("К.г.", result.FundamentalHz(), result.coefficient, decibels);
}

QString ReportText(const Distortion& result, const ReportFacts& facts) {
  const QStringList about{facts.channel, facts.description, FormatNumber(u"Временной интервал: %g с", facts.interval_s),
                          frame::DateLine(facts.time), frame::TimeLine(facts.time)};
  QString text = QString(kProgram.title) + '\n' + about.join("      ") + '\n';
  text += "Коэффициент гармоники" + ValuesOf(CoefficientRow(result, facts.decibels)) + '\n';
  for (int written = 0; const TableRow& row : HarmonicRows(result, facts.decibels)) {
    text += "Гармоника" + row.name + ValuesOf(row) + "        ";
    if (++written % 2 == 0) text += '\n';
  }

  text += "\nФаза\t" + facts.channel + "\tИскажения\nгр.\t" + facts.unit + '\t' + facts.unit + '\n';
  const std::size_t points = result.signal_period.size();
  for (std::size_t i = 0; i < points; ++i) {
    const double degrees = kPeriodDegrees * static_cast<double>(i) / static_cast<double>(points);
    text += FormatNumber(u"%f\t", degrees) + platform::DecimalText(result.signal_period[i]) + '\t' +
            platform::DecimalText(result.distortion_period[i]) + '\n';
  }
  return text;
}

}  // namespace qelora::thdgauge
