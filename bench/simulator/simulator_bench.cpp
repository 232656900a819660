#include <chrono>
#include <random>
#include <stdexcept>
#include <thread>

#include "qxadc/qxadc.h"
#include "support/home.h"
#include "support/process.h"
#include "support/speed_target.h"
#include "support/trace.h"

namespace qelora::simulator {
namespace {

const bench::SpeedTarget kPlants("qxhost: 32 loops of two sections with noise and a trace, % of a core", 10, [] {
  test::RigModule shaker = test::StandardShaker();
  shaker.inputs = QStringList(qxadc::kMaxAdcChannels, shaker.inputs.back());
  const test::Rig rig(shaker);
  std::int16_t* ring = nullptr;
  int words = 0;
  if (qxadc::QxGetBufferDAC(shaker.type, 0, &ring, &words) != qxadc::kOk) throw std::runtime_error("no DAC ring");
  std::minstd_rand random;
  for (int word = 0; word < words; ++word) ring[word] = static_cast<std::int16_t>(random() % 2001 - 1000);
  qxadc::AdcStartDac(shaker.type, 0);
  qxadc::AdcStart(shaker.type, 0);

  const qint64 host = test::ProcessesInHome("qxhost").at(0);
  const double used_before_s = test::CpuSeconds(host);
  std::this_thread::sleep_for(std::chrono::seconds(5));
  const double used_s = test::CpuSeconds(host) - used_before_s;
  const test::TracedSignal last = test::Trace(shaker).Input(qxadc::kMaxAdcChannels - 1);
  if (last.Peak() < 0.01) throw std::runtime_error("the plants were not driven");
  return 100 * used_s / (last.EndClock() - last.clock_s);
});

}  // namespace
}  // namespace qelora::simulator
