#include "formats/dtu_writer.h"

#include <algorithm>

#include "platform/files.h"
#include "platform/numbers.h"

namespace qelora::formats {
namespace {

QString WindowKeys(const DtuWindow& window) {
  return platform::FormatNumbers(u"#MathLX %e #MathDX %e #MathLY %e #MathDY %e",
                                 {window.x_start, window.x_span, window.y_start, window.y_span});
}

}  // namespace

QString CurveKeys(const DtuCurve& curve) {
  return QString("#ind %1 #ClrGrf %2 #LineWidth %3").arg(curve.index).arg(curve.color).arg(curve.line_width);
}

void DtuWriter::AddLine(const QString& line) {
  text_ += line;
  text_ += u'\n';
}

void DtuWriter::AddHeader(const DtuGraphHeader& header) {
  // Files in the field carry the first key in this spelling.
  AddLine(QString("#TydeYData %1 #TypeXAxis %2 #TypeYAxis %3 %4 #ClrFon %5 ")
              .arg(header.type_y_data)
              .arg(header.type_x_axis)
              .arg(header.type_y_axis)
              .arg(WindowKeys(header.window))
              .arg(header.background));
  for (const DtuCurve& curve : header.curves) AddLine(CurveKeys(curve) + u' ');
}

void DtuWriter::AddHeader(const DtuReportHeader& header) {
  AddLine(QString::asprintf("#Osc %d #Narrowspec %d #TypeXAxis %d #TypeYAxis %d #TypeLine %d #ClrFon %u", header.osc,
                            header.narrowspec, header.type_x_axis, header.type_y_axis, header.type_line,
                            header.background));
  if (header.window) AddLine(WindowKeys(*header.window));
  for (const DtuCurve& curve : header.curves) AddLine(CurveKeys(curve));
}

QString DtuWriter::Cell(double value, QStringView format) {
  QString text = platform::FormatNumber(format, value);
  // What is rounded to zero has no sign.
  const qsizetype zeros =
      std::ranges::find_if(text, [](QChar c) { return !QStringView(u"-0.").contains(c); }) - text.begin();
  if (text.startsWith(u'-') && (zeros == text.size() || text[zeros] == u'e')) text.remove(0, 1);
  return text;
}

bool DtuWriter::Save(const QString& path) const {
  return platform::WriteTextFile(path, text_, platform::TextEncoding::kUtf8);
}

}  // namespace qelora::formats
