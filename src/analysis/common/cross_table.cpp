#include "analysis/common/cross_table.h"

#include "analysis/common/readout_texts.h"
#include "frame/result_file.h"
#include "platform/files.h"
#include "platform/numbers.h"

namespace qelora::analysis {
namespace {

constexpr char kColumnTitles[] =
    "Частота\tМодуль\tДействительная часть\tМнимая часть\tФаза\tАвтоспектр1\tАвтоспектр2\tКогерентность\t"
    "Модуль отклика\tДействительный отклик\tМнимый отклик\tКогерентная мощность\n";

QString Header(const CrossTable& table) {
  const QString lines = frame::HeaderLines({
      .title = table.title,
      .channel = table.first_channel.Title() + "  " + table.second_channel.Title(),
      .comment = table.comment,
      .details = QString("Частотный диапазон - от %1Гц до %2Гц").arg(HertzText(table.from_hz), HertzText(table.to_hz)),
  });
  const QString units =
      QString("Гц\t%1\t%2\t%2\tград\t%3^2%5\t%4^2%5\n")
          .arg(table.modulus_unit, table.unit, table.first_channel.unit, table.second_channel.unit, table.auto_suffix);
  return lines + kColumnTitles + units;
}

QString Row(double frequency_hz, double modulus, const CrossPoint& point) {
  return platform::FormatNumbers(u"%f\t%e\t%e\t%e\t%f\t%e\t%e\t%f\t%e\t%e\t%e\t%e\t\n",
                                 {frequency_hz, modulus, point.Real(), point.Imaginary(), point.PhaseDegrees(),
                                  point.s11, point.s22, point.Coherence(), point.ResponseModulus(),
                                  point.Response().real(), point.Response().imag(), point.CoherentPower()});
}

}  // namespace

bool WriteCrossTable(const QString& path, const CrossTable& table) {
  QString text = Header(table);
  for (std::size_t row = 0; row < table.spectrum.Points(); ++row) {
    text += Row(table.frequencies_hz[row], table.modulus[row], table.spectrum[row]);
  }
  return platform::WriteTextFile(path, text, platform::TextEncoding::kUtf8);
}

}  // namespace qelora::analysis
