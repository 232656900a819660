#include <QDir>
#include <QElapsedTimer>
#include <QFileInfo>
#include <stdexcept>

#include "graphs/stripchart/recording.h"
#include "server/pathctl/pathctl.h"
#include "support/home.h"
#include "support/instrument/panel.h"
#include "support/processor_share.h"
#include "support/remote/remote_window.h"
#include "support/rig.h"
#include "support/speed_target.h"

namespace qelora {
namespace {

using bench::SpeedTarget;
using stripchart::kMostPoints;
using stripchart::kMostRows;
using stripchart::Settings;

std::vector<test::RigModule> ModulesOf(int channels) {
  constexpr int kInputs = 30;
  std::vector<test::RigModule> modules;
  for (int channel = 0; channel < channels; ++channel) {
    if (channel % kInputs == 0) modules.push_back({.serial = 1 + channel});
    modules.back().inputs << test::Sine(50 + channel, 0.2 + channel / 100.0);
  }
  return modules;
}

/// The recorder with its table shown, logging the RMS value of every channel.
class RunningRecorder {
 public:
  RunningRecorder(int rows, double interval_s, int points) : rig_(ModulesOf(rows)), interval_s_(interval_s) {
    if (!test::WaitFor([&] { return client_.QuanChan() >= rows; })) throw std::runtime_error("too few channels");
    const auto set_up = [&](Settings& settings) {
      settings.rows.count = rows;
      settings.interval = interval_s;
      settings.window = interval_s * points;
      settings.table_shown = settings.write_file = 1;
    };
    if (!panel_.Attach(process_.Id()) || !panel_.Edit<Settings>(set_up)) throw std::runtime_error("no answer");
  }

  double Load() { return bench::PercentOfACore(process_.Id(), client_); }

  /// Lines that the log lacks, and lines with a gap, over ten seconds.
  double Losses() {
    const double from_s = client_.WaitSeconds(0, 2);
    const qsizetype lines_before = Log().count('\n');
    const qsizetype bytes_before = Log().size();
    const double due = (client_.WaitSeconds(0, 10) - from_s) / interval_s_;
    const QByteArray log = Log();
    return std::max(due - static_cast<double>(log.count('\n') - lines_before), 0.0) +
           log.mid(bytes_before).count("nan");
  }

  /// The rings that it shares with the server do not count.
  double PrivateMegabytes() {
    client_.WaitSeconds(0, 5);
    const QByteArray status = test::ReadFile(QString("/proc/%1/status").arg(process_.Id()));
    return status.mid(status.indexOf("RssAnon:")).simplified().split(' ').at(1).toDouble() / 1024;
  }

 private:
  static QByteArray Log() {
    return test::ReadFile(QDir::cleanPath(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult) + "../plot.dtu"));
  }

  test::Rig rig_;
  const double interval_s_;
  test::Client client_;
  test::Process process_{"stripchart"};
  test::Panel panel_;
};

const SpeedTarget kOneRow("stripchart: one row, % of a core", 1, [] { return RunningRecorder(1, 1, 10'000).Load(); });

const SpeedTarget kAllRows("stripchart: 240 rows a second, % of a core", 15,
                           [] { return RunningRecorder(kMostRows, 1, 10'000).Load(); });

// The count of lines and the channel's time are not read at one instant.
const SpeedTarget kLosses("stripchart: 240 x 100,000 points at 0.1 s, lines behind or with gaps of 100", 0.15,
                          [] { return RunningRecorder(kMostRows, 0.1, kMostPoints).Losses(); });

const SpeedTarget kMemory("stripchart: 240 x 100,000 points, private MB", 260,
                          [] { return RunningRecorder(kMostRows, 0.1, kMostPoints).PrivateMegabytes(); });

const SpeedTarget kContinue("stripchart: continuing a log of a million lines, s", 0.8, [] {
  constexpr int kLines = 1'000'000;
  Settings settings;
  settings.rows.count = stripchart::kRestoredRows;
  settings.rows.channel_ids.fill(1);
  settings.window = settings.interval * kMostPoints;
  settings.write_file = 1;
  const stripchart::Point point{45'000, std::vector(settings.rows.count, 1414.2f)};
  const QByteArray header = HeaderText(DescribeTable(settings, {}), QDateTime::currentDateTime());
  const QByteArray line = stripchart::DataLine(stripchart::DateCell(point.date), point.values);
  const QString path = test::WriteFile(test::ScratchPath("plot.dtu"), header + line.repeated(kLines));

  stripchart::Recording recording(QFileInfo(path).path() + '/', platform::SystemClock());
  recording.Configure(settings, {});
  QElapsedTimer clock;
  clock.start();
  recording.Append({point.date + 1, point.values});
  recording.Finish();
  if (recording.Elapsed() < 86'400) throw std::runtime_error("the log was not continued");
  return static_cast<double>(clock.elapsed()) / 1000;
});

const SpeedTarget kPlotter("xytrace: plotting, % of a core without its meters", 3, [] {
  const test::Rig rig({.inputs = {test::Sine(0.1, 1)}});
  test::Client client;
  test::RemoteWindow program("xytrace");
  test::Panel panel;
  if (!panel.Attach(program.process().Id())) throw std::runtime_error("no answer");
  panel.SendSettings(panel.RequestSettings().data + "Speed = 0\n");
  program.Press("start");
  if (!program.WaitForText("y_reading", ".")) throw std::runtime_error("no readings");
  return bench::PercentOfACore(program.process().Id(), client);
});

}  // namespace
}  // namespace qelora
