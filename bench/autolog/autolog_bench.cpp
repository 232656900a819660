#include <unistd.h>

#include <QBuffer>
#include <QDir>
#include <QElapsedTimer>
#include <random>
#include <stdexcept>

#include "platform/bytes.h"
#include "registration/autolog/card/card.h"
#include "registration/autolog/conversion/converter.h"
#include "support/home.h"
#include "support/process.h"
#include "support/speed_target.h"
#include "support/wire.h"

namespace qelora::autolog {
namespace {

struct Cost {
  double processor_s = 0;
  double megabytes = 0;
};

/// Of 1 GB of 32-bit words on four channels at 100 kHz.
Cost ConversionCost(std::uint32_t word_mask) {
  CardFileHeader header{};
  header.unused_0[0] = 0x55;  // no version word
  header.channels = 4;
  header.divider = 1;
  QFile file(test::ScratchPath("A.DAT"));
  file.open(QIODevice::WriteOnly);
  file.write(platform::BytesOf(header).toByteArray());
  std::mt19937 random(1);
  std::vector<std::uint32_t> megabyte(1 << 18);
  for (std::uint32_t& word : megabyte) word = random() & word_mask;
  for (int count = 0; count < 1024; ++count) file.write(platform::BytesOf(megabyte).toByteArray());
  file.close();

  const QString folder = test::ScratchPath("signals") + '/';
  QDir().mkpath(folder);
  Cost cost;
  std::jthread watcher([&](const std::stop_token& stop) {
    while (platform::SystemClock().SleepFor(std::chrono::milliseconds(50), stop)) {
      cost.megabytes = std::max(cost.megabytes, test::ResidentMegabytes(::getpid()));
    }
  });
  const double before_s = test::CpuSeconds(::getpid());
  const Conversion conversion = Converter({17, 1}).ConvertDataFile(
      {.path = file.fileName(), .calibration = QByteArray(), .signal_folder = folder});
  cost.processor_s = test::CpuSeconds(::getpid()) - before_s;
  watcher = {};
  file.remove();
  QDir(folder).removeRecursively();
  if (conversion.outcome != Conversion::kSignals) throw std::runtime_error(conversion.problem.toStdString());
  return cost;
}

const Cost& PlainCost() {
  static const Cost cost = ConversionCost(~0xFFu);
  return cost;
}

const bench::SpeedTarget kTime("autolog: converting 1 GB, processor s", 2.5, [] { return PlainCost().processor_s; });
const bench::SpeedTarget kMemory("autolog: converting 1 GB, MB", 60, [] { return PlainCost().megabytes; });
const bench::SpeedTarget kNoise("autolog: converting random low bytes / plain ones", 3,
                                [] { return ConversionCost(~0u).processor_s / PlainCost().processor_s; });

const bench::SpeedTarget kDownload("autolog: download from the emulated USB card, s for 4 MB", 0.15, [] {
  constexpr int kMegabytes = 12;
  const QString folder = QFileInfo(test::WriteFile(test::ScratchPath("card/info.adc"), {})).path();
  test::WriteFile(folder + "/A.DAT", QByteArray(kMegabytes << 20, 1));
  const test::Rig rig(test::OnUsb(
      {.type = 14, .inputs = {test::Dc(0)}, .more_keys = QString(R"("card": {"folder": "%1"})").arg(folder)}));
  CRecorderDevice device;
  if (!test::WaitFor([&] { return device.Open(14, 0) == 0; })) throw std::runtime_error("no recorder");
  Card card(device, [](const QString& text) { throw std::runtime_error(text.toStdString()); });
  QBuffer copy;
  copy.open(QIODevice::WriteOnly);
  QElapsedTimer clock;
  clock.start();
  if (card.OpenCardFile("A.DAT") != Card::Answer::kDone) throw std::runtime_error("the file was refused");
  card.ReceiveCardFile({"A.DAT", kMegabytes << 20}, copy);
  return clock.elapsed() / 1000.0 * 4 / kMegabytes;
});

}  // namespace
}  // namespace qelora::autolog
