#include "server/acqserver/devices/run.h"

namespace qelora::acqserver {

const ChannelRings* Run::FirstListed() const {
  auto listed = Listed();
  return listed.empty() ? nullptr : listed.front();
}

double Run::ReachedTime() const {
  const ChannelRings* const listed = FirstListed();
  return listed ? listed->Time() : 0;
}

void Run::SkipBy(double seconds) {
  for (ChannelRings* rings : Listed()) rings->SkipTo(rings->UncorrectedTime() + seconds);
}

void Run::Retract() {
  for (ChannelRings* rings : Listed()) rings->Retract();
  stream.reset();  // It would go on behind what was taken back.
}

}  // namespace qelora::acqserver
