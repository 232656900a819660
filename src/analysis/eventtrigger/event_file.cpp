#include "analysis/eventtrigger/event_file.h"

#include <QFile>

#include "analysis/eventtrigger/event_rows.h"
#include "frame/result_file.h"
#include "platform/decimal_text.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "server/pathctl/pathctl.h"

namespace qelora::eventtrigger {
namespace {

/// Another copy of the program may take the same name first.
bool CreateNextFile(QFile& file) {
  using pathctl::CPathctlCtrl;
  constexpr int kAttempts = 100;
  const QString folder = CPathctlCtrl::PathctlW(pathctl::kDirResult);
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    file.setFileName(folder + CPathctlCtrl::GetNextFileInDir(folder, "eventtrigger_", ".dtu"));
    if (file.open(QIODevice::WriteOnly | QIODevice::NewOnly)) return true;
    if (!file.exists()) break;
  }
  return false;
}

}  // namespace

QString CWriterDTU::Text(const EventSamples& samples) const {
  using platform::FormatNumber;
  const QDateTime time = NearestSecond(samples.first_time_s);
  const QStringList head{"Временная реализация сигналов",
                         "Полосовая фильтрация исходного сигнала:",
                         FormatNumber(u"\tFmin = %.6g Гц", band.low_hz),
                         FormatNumber(u"\tFmax = %.6g Гц", band.high_hz),
                         FormatNumber(u"Частотный диапазон - от 0 Гц до %f Гц", rate_hz / 2),
                         "Дата : " + time.toString("dd.MM.yyyy"),
                         "Время : " + time.toString("hh:mm:ss"),
                         frame::ColumnLine(QStringList{"Время"} + names),
                         frame::ColumnLine(QStringList{"сек"} + units)};
  QString text = head.join('\n') + '\n';
  double time_s = 0;
  for (std::size_t i = 0; i < samples.components.front().size(); ++i, time_s += 1.0 / rate_hz) {
    text += FormatNumber(u"%f", time_s);
    for (const std::vector<float>& component : samples.components) text += '\t' + platform::DecimalText(component[i]);
    text += '\n';
  }
  return text;
}

WriteOutcome CWriterDTU::Write(const EventSamples& samples) const {
  const QByteArray bytes = platform::EncodeTextFile(Text(samples), platform::TextEncoding::kUtf8);
  QFile file;
  if (!CreateNextFile(file)) return {WriteOutcome::Kind::kNotCreated};
  const bool is_whole = file.write(bytes) == bytes.size() && file.flush();
  file.close();
  if (is_whole && file.error() == QFile::NoError) return {WriteOutcome::Kind::kWritten, file.fileName()};
  QFile::remove(file.fileName());
  return {WriteOutcome::Kind::kNotClosed};
}

void CThreadDTU::Add(const CWriterDTU& writer, std::vector<EventSamples> files) {
  for (EventSamples& samples : files) {
    thread_.Add([this, writer, samples = std::move(samples)] { report_(writer.Write(samples)); });
  }
}

}  // namespace qelora::eventtrigger
