#include <QElapsedTimer>
#include <stdexcept>

#include "formats/folder_list.h"
#include "server/pathctl/pathctl.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/speed_target.h"

namespace qelora::writer {
namespace {

constexpr char kCountWholeRamps[] = R"(
import glob, sys, numpy as np
def is_whole(path):
    x = np.fromfile(path, '<f4')
    return len(x) == 60 * 25000 and (np.diff(np.rint(x / x.max() * 32767).astype(int)) % 32768 == 1).all()
print(sum(is_whole(path) for path in glob.glob(sys.argv[1] + '*.ana')))
)";

const bench::SpeedTarget kLoad("writer: 264 channels at 25 kHz for a minute with no sample lost, % of a core", 15, [] {
  std::vector<test::RigModule> modules;
  while (modules.size() < 33) {
    modules.push_back({.serial = static_cast<int>(modules.size()) + 1, .inputs = QStringList(8, test::Ramp())});
  }
  const test::Rig rig(modules);
  test::Client client;
  client.WaitSeconds(0, 2);
  const QString config = pathctl::CPathctlCtrl::Pathctl(pathctl::kDirConfig);
  test::WriteFile(config + "writer.cfg", "<Writer><Duration>60</Duration><Preamble>0</Preamble></Writer>");

  QElapsedTimer clock;
  clock.start();
  const test::Process writer("writer", {"autostart"});
  formats::FolderList finished;
  const auto has_finished = [&] {
    finished = formats::ReadFolderList(config + formats::kFolderListName).value();
    return !finished.empty();
  };
  if (!test::WaitFor(has_finished, std::chrono::minutes(2))) throw std::runtime_error("the record did not end");
  const double percent = 100 * test::CpuSeconds(writer.Id()) / (clock.elapsed() / 1000.0);
  if (test::PythonNumbers(kCountWholeRamps, {finished.front().path}).at(0) != 264) {
    throw std::runtime_error("samples were lost");
  }
  return percent;
});

}  // namespace
}  // namespace qelora::writer
