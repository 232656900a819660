#include <memory>
#include <stdexcept>
#include <vector>

#include "support/client/client.h"
#include "support/process.h"
#include "support/speed_target.h"

namespace qelora {
namespace {

constexpr double kSettlingS = 10;
constexpr double kMeasuredS = 10;

/// Left out are those that drive an output or need a device of their own.
constexpr const char* kInstruments[]{"Encoder",     "Filtration",  "chanmath",     "crosslag",    "crossoctave",
                                     "crossspec",   "dcgauge",     "eventtrigger", "freqgauge",   "histview",
                                     "mainsnotch",  "modalscope",  "multiscope",   "narrowspec",  "octavespec",
                                     "phasegauge",  "rpmgauge",    "selgauge",     "straingauge", "stripchart",
                                     "syncaverage", "tempgauge",   "tfspectrum",   "thdgauge",    "torsionscope",
                                     "vibgauge",    "waveletview", "writer",       "xytrace",     "xyzscope"};

double LoadOfAllInstruments() {
  qputenv("QELORA_RIG", QELORA_EXAMPLE_RIG);
  test::Client client;
  client.WaitForChannel("Изделие");
  std::vector<std::unique_ptr<test::Process>> programs;
  for (const char* name : kInstruments) programs.push_back(std::make_unique<test::Process>(name));

  const auto used_s = [&] {
    double sum_s = 0;
    for (const auto& program : programs) {
      if (!program->IsRunning()) throw std::runtime_error("an instrument has ended");
      sum_s += test::CpuSeconds(program->Id());
    }
    return sum_s;
  };
  const double from_s = client.WaitSeconds(0, kSettlingS);
  const double before_s = used_s();
  const double to_s = client.WaitSeconds(0, kMeasuredS);
  return 100 * (used_s() - before_s) / (to_s - from_s);
}

const bench::SpeedTarget kTogether("all instruments together on the example rig, % of a core", 50,
                                   LoadOfAllInstruments);

}  // namespace
}  // namespace qelora
