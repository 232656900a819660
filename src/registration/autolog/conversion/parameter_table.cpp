#include "registration/autolog/conversion/parameter_table.h"

#include <cmath>

#include "formats/one_line.h"
#include "platform/bytes.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "platform/text.h"
#include "qxadc/device_type.h"
#include "registration/autolog/conversion/calibration.h"
#include "registration/autolog/conversion/number_text.h"
#include "registration/autolog/conversion/rate_lines.h"

namespace qelora::autolog {
namespace {

/// The readers of these tables know them with this line end.
constexpr char kTableLineEnd[] = "\r\r\n";

QString TableHead(double rate_hz, const ParameterBlocks& blocks, const QDateTime& start) {
  using platform::FormatNumber;
  const QString unit = formats::OneLine(blocks.unit);
  QString titles = "Дата  ==Время";
  QString units;
  for (const bool is_rms : blocks.is_rms) {
    titles += is_rms ? "\tсреднеквадратичное значение" : "\tпиковое значение";
    units += blocks.decibel_flag != 0 ? "\tдБ(" + LevelText(blocks.reference) + unit + ')' : '\t' + unit;
  }
  const QStringList lines = {FormatNumber(u"Частота дискретизации %7.6f Гц", rate_hz),
                             FormatNumber(u"Интервал между отсчетами %7.6f с", 1),
                             "Дата  : " + start.toString("dd-MM-yyyy"),
                             "Время:  " + start.toString("HH:mm:ss"),
                             titles,
                             units};
  return formats::OneLine(blocks.channel_name) + "\r\n" + lines.join(kTableLineEnd) + kTableLineEnd;
}

}  // namespace

bool HasParameterRows(int type) {
  return type == qxadc::kTypeNerva || HasWideSamples(type);
}

bool WriteParameterTable(QIODevice& file, const RecorderValues& recorder, const CardFileHeader& header,
                         const ParameterBlocks& blocks, const QDateTime& start, QIODevice& table) {
  const auto write = [&](const QString& text) { return platform::WriteAll(table, platform::ToAnsi(text)); };
  const auto rate = WriteConfigScript(recorder.type, recorder.base_hz, header);
  if (!write(TableHead(rate ? rate->rate_hz : 0, blocks, start))) return false;
  if (!HasParameterRows(recorder.type)) return true;

  const double factor = header.common_volts_per_step * std::pow(10.0, header.GainExponent(0));
  const qint64 record_bytes = blocks.is_rms.size() * sizeof(float);
  const qint64 records = (file.size() - file.pos()) / record_bytes;
  for (qint64 second = 0; second < records; ++second) {
    const QByteArray record = file.read(record_bytes);
    QString row = start.addSecs(second).toString("yyyy/MM/dd  HH:mm:ss");
    for (const float raw : platform::VectorFromBytes<float>(record)) {
      const double value = raw * factor;
      row += '\t';
      row += blocks.decibel_flag == 1 ? platform::FormatNumber(u"%f", 20 * std::log10(value / blocks.reference))
                                      : LevelText(value);
    }
    if (record.size() != record_bytes || !write(row + kTableLineEnd)) return false;
  }
  return true;
}

}  // namespace qelora::autolog
