#include <QDir>
#include <QElapsedTimer>
#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "formats/folder_list.h"
#include "formats/signal_folder.h"
#include "server/pathctl/pathctl.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/speed_target.h"
#include "support/wire.h"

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

void Require(bool holds, const char* failure) {
  if (!holds) throw std::runtime_error(failure);
}

/// Follows the ramps of all channels through the records of a series: none may lack a sample, nor have one twice.
class RampFollower {
 public:
  RampFollower(int channels, float step_mv) : next_(channels, -1), ramp_(2 * kPeriod) {
    for (int n = 0; n < std::ssize(ramp_); ++n) ramp_[n] = static_cast<float>(n % kPeriod) * step_mv;
  }

  void Take(const QString& folder, qint64 samples) {
    const std::vector<formats::SignalPair> files = formats::ListSignalPairs(folder);
    Require(files.size() == next_.size(), "a channel is missing");
    for (std::size_t channel = 0; channel < files.size(); ++channel) {
      QFile file(files[channel].samples_path);
      Require(file.open(QIODevice::ReadOnly) && file.size() == samples * qint64{sizeof(float)}, "a file is not whole");
      std::vector<float> block(kPeriod);
      while (!file.atEnd()) {
        const qint64 bytes = file.read(reinterpret_cast<char*>(block.data()), kPeriod * sizeof(float));
        Require(bytes > 0, "a file cannot be read");
        Follow(std::span(block).first(bytes / sizeof(float)), next_[channel]);
      }
    }
  }

 private:
  static constexpr int kPeriod = 32768;

  void Follow(std::span<const float> samples, int& next) const {
    if (next < 0) next = static_cast<int>(std::lround(samples.front() / ramp_[1]));
    Require(std::ranges::equal(samples, std::span(ramp_).subspan(next, samples.size())), "samples were lost");
    next = (next + static_cast<int>(samples.size())) % kPeriod;
  }

  std::vector<int> next_;
  std::vector<float> ramp_;
};

/// What 33 fast modules cost from the emulated firmware to the files, in cores.
double CoresOfFullLoad() {
  constexpr int kModules = 33;
  constexpr int kInputs = 8;
  constexpr int kRateHz = 250'000;
  constexpr int kRecords = 20;
  constexpr int kRecordSeconds = 3;
  std::vector<test::RigModule> modules;
  while (modules.size() < kModules) {
    const test::RigModule lirra{.type = 14,
                                .serial = static_cast<int>(modules.size()) + 1,
                                .rate_hz = kRateHz,
                                .inputs = QStringList(kInputs, test::Ramp())};
    modules.push_back(test::OnUsb(lirra, R"("kind": 2)"));
  }
  const test::Rig rig(modules);
  test::Client client;
  client.WaitSeconds(0, 2);

  // Not every disk takes 264 MB a second, and a minute of that does not fit the memory: so the short records of a
  // series go to shared memory, and each is removed once it has been looked at.
  pathctl::CPathctlCtrl::QelLetPath(pathctl::kDirSignal, qEnvironmentVariable("QELORA_RUNTIME") + "/signals/");
  const QString config = pathctl::CPathctlCtrl::Pathctl(pathctl::kDirConfig);
  const QString settings =
      "<Writer><Duration>%1</Duration><Preamble>0</Preamble><Continuously>1</Continuously></Writer>";
  test::WriteFile(config + "writer.cfg", settings.arg(kRecordSeconds).toUtf8());

  QElapsedTimer clock;
  clock.start();
  const test::Process writer("writer", {"autostart"});
  const auto used_s = [&, server = test::ProcessesInHome("acqserver").at(0),
                       host = test::ProcessesInHome("qxhost").at(0)] {
    return test::CpuSeconds(writer.Id()) + test::CpuSeconds(server) + test::CpuSeconds(host);
  };
  const double used_before_s = used_s();
  RampFollower ramps(kModules * kInputs, client.MinLevel(0));
  formats::FolderList finished;
  for (std::size_t record = 0; record < kRecords; ++record) {
    const auto has_finished = [&] {
      finished = formats::ReadFolderList(config + formats::kFolderListName).value();
      return finished.size() > record;
    };
    Require(test::WaitFor(has_finished), "a record did not end");
    ramps.Take(finished[record].path, qint64{kRecordSeconds} * kRateHz);
    QDir(finished[record].path).removeRecursively();
  }
  return (used_s() - used_before_s) / (clock.elapsed() / 1000.0);
}

const bench::SpeedTarget kFullLoad(
    "qxhost to writer: 33 USB Lirras of 8 ramps at 250 kHz, no sample lost in a minute, cores", 2.5, CoresOfFullLoad);

}  // namespace
}  // namespace qelora::writer
