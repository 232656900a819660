#include <QFile>
#include <stdexcept>

#include "recording/reader/main_dialog.h"
#include "support/home.h"
#include "support/instrument/running_dialog.h"
#include "support/speed_target.h"
#include "support/wait.h"

namespace qelora::reader {
namespace {

double PeakResidentMegabytes() {
  QFile status("/proc/self/status");
  status.open(QIODevice::ReadOnly);
  return QString(status.readAll()).section("VmHWM:", 1).section("kB", 0, 0).toDouble() / 1024;
}

/// The most memory that the whole program has held by the time that it shows the graph.
double GraphMegabytes(int rate_hz, int points) {
  const QString folder = test::ScratchPath("record/");
  test::WriteFile(folder + "sig0001.anp", "long\nFORMAT f2\nFRQ " + QByteArray::number(rate_hz));
  QFile::resize(test::WriteFile(folder + "sig0001.ana", {}), 1'000'000'000);

  test::RunningDialog<CReaderDlg> dialog;
  test::ChooseFile([&] { test::Click(test::Control(dialog, "choose")); }, folder);
  test::Click(test::Control(dialog, "toggle_graph"));
  auto& graph = test::Control<LevelGraph>(dialog, "graph");
  if (!test::WaitFor([&] { return graph.Size() == points; })) throw std::runtime_error("no graph");
  graph.grab();
  return PeakResidentMegabytes();
}

const bench::SpeedTarget kFastChannel("Reader: level graph of 1 GB at 25 kHz, MB", 100,
                                      [] { return GraphMegabytes(25'000, 10'000); });
const bench::SpeedTarget kSlowChannel("Reader: level graph of 1 GB at 25 Hz, MB", 100,
                                      [] { return GraphMegabytes(25, 500'000); });

}  // namespace
}  // namespace qelora::reader
