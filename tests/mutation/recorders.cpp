#include <QFileInfo>

#include "graphs/stripchart/log_file.h"
#include "graphs/xytrace/settings.h"
#include "mutation/reader.h"

namespace qelora::test {
namespace {

const stripchart::TableHeader kTwoColumns{25'000, 1,         stripchart::TimeUnit::kSeconds, {"A", "B"}, {"mV", "mV"},
                                          {},     {"A", "B"}};

QByteArray RecorderLog() {
  return HeaderText(kTwoColumns, {QDate(2024, 3, 9), QTime(12, 0)}) +
         QByteArray("2024/03/09  12:00:00\t1414.213562\tnan\r\n").repeated(12);
}

bool ContinueLog(const QByteArray& bytes) {
  const QString path = AsFile(bytes, "plot.dtu");
  stripchart::LogFile log(QFileInfo(path).path() + '/');
  log.SetName({"plot", stripchart::FileMode::kOneFile, {}});
  stripchart::History history;
  const stripchart::Point point{45'360.51, {1, 2}};
  history.Shape({{1}, {2}}, 10, point.date, 1e-5);
  history.Append(point);
  const auto outcome = log.Append(kTwoColumns, point, history.Length());
  history.PutBefore(outcome.earlier.newest);
  EXPECT_TRUE(outcome.is_written);
  EXPECT_TRUE(ReadFile(path).startsWith(bytes));
  QFile::remove(outcome.path);
  return outcome.path == path;
}

QByteArray PlotterSettings() {
  return xytrace::WriteSettings({});
}

bool ReadPlotterSettings(const QByteArray& bytes) {
  xytrace::Settings settings;
  const bool has_keys = ReadSettings(bytes, settings);
  EXPECT_GE(settings.Points(1), 1);
  for (const xytrace::Source& source : settings.sources) EXPECT_LT(source.instrument, xytrace::kInstruments.size());
  return has_keys;
}

constexpr Reader kRecorderReaders[] = {{"Log", RecorderLog, ContinueLog},
                                       {"PlotterSettings", PlotterSettings, ReadPlotterSettings}};
INSTANTIATE_TEST_SUITE_P(Recorders, Mutants, testing::ValuesIn(kRecorderReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
