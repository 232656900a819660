#include <QEventLoop>
#include <stdexcept>
#include <vector>

#include "activex/unit/unit_host.h"
#include "support/speed_target.h"

namespace qelora {
namespace {

/// The peer echoes every command, so this is more than a result alone takes.
double RoundTripMs(std::size_t values) {
  unit::UnitHost host;
  if (!host.Start("unit_peer")) throw std::runtime_error("no peer");
  QEventLoop loop;
  QObject::connect(&host, &unit::UnitHost::ResultReceived, &loop, &QEventLoop::quit);
  QObject::connect(&host, &unit::UnitHost::Ended, &loop, [&] { loop.exit(1); });
  const std::vector<float> array(values);
  return 1000 * bench::Seconds([&] {
           if (!host.SetArray(0, array) || loop.exec() != 0) throw std::runtime_error("the peer has ended");
         });
}

const bench::SpeedTarget kSmall("unit: a command and its small result, ms", 0.11, [] { return RoundTripMs(1); });
const bench::SpeedTarget kLarge("unit: 262,144 floats there and back, ms", 28, [] { return RoundTripMs(262'144); });

}  // namespace
}  // namespace qelora
