#include "generators/common/save_report.h"

#include <QBuffer>
#include <QPixmap>
#include <QWidget>

#include "frame/message_box.h"
#include "frame/result_file.h"

namespace qelora::shaker {
namespace {

template <typename Writer>
bool WriteAndSave(const std::function<void(Writer&)>& write, const QString& path) {
  Writer writer;
  write(writer);
  return writer.Save(path);
}

}  // namespace

bool SaveReportAs(QWidget& window, const QString& path, const ReportWriters& writers) {
  QString failure = "Ошибка сохранения в файл!";
  if (path.endsWith("dtu", Qt::CaseInsensitive)) {
    if (WriteAndSave(writers.table, path)) return true;
  } else if (path.endsWith("rtf", Qt::CaseInsensitive)) {
    if (WriteAndSave(writers.document, path)) return true;
  } else {
    failure += "\nИмя файла должно оканчиваться на .dtu или .rtf.";
  }
  frame::NewMessageBox(QMessageBox::Warning, &window, failure)->open();
  return false;
}

void SaveReport(QWidget& window, const QString& prefix, const ReportWriters& writers) {
  frame::OpenResultDialog(&window,
                          {.prefix = prefix,
                           .filter = "Файл результатов (*.dtu);;Документ (*.rtf);;Все файлы (*)",
                           .numbers_any_extension = true},
                          [&window, writers](const QString& path) { SaveReportAs(window, path, writers); });
}

void WriteChartDocument(formats::RtfWriter& document, const QStringList& title_lines, QWidget& chart) {
  for (const QString& line : title_lines) document.AddParagraph(line);
  const QPixmap picture = chart.grab();
  QBuffer png;
  picture.save(&png, "PNG");
  document.AddPicture(png.data(), picture.size());
}

}  // namespace qelora::shaker
