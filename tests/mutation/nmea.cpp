// What comes from a GPS receiver.

#include <cmath>

#include "mutation/reader.h"
#include "sync/Synchronization/navigation.h"
#include "sync/Synchronization/nmea_text.h"
#include "sync/Synchronization/tests/nmea.h"
#include "sync/Synchronization/texts.h"
#include "sync/Synchronization/wander.h"

namespace qelora::test {
namespace {

QByteArray ReceiverStream() {
  return synchronization::ReceiverSecond(1'709'640'000) + synchronization::Nmea("GLGSV,9,9,33,65,10,200,41");
}

bool Navigate(const QByteArray& stream) {
  using namespace synchronization;
  SentenceFramer framer;
  for (const char byte : stream) EXPECT_LE(framer.Take(byte).value_or("").size(), 256u);
  // Past the checksum, which would keep nearly all damage from the parser.
  NavigationState state;
  Wander wander;
  for (const QByteArray& line : stream.split('\n')) {
    MergeSentence(line.toStdString(), state);
    wander.Add(FromWgs84(state.position, CoordSystem::kSk42), CoordSystem::kSk42);
    EXPECT_TRUE(state.sat_in_view >= 0 && state.sat_in_view <= kListedSatellites);
    EXPECT_EQ(PlayedTexts(state).position.isEmpty(), state.quality == 0);
  }
  EXPECT_TRUE(std::isfinite(wander.latitude().Deviation()));
  return state.Time() > 0;
}

constexpr Reader kReceiverReaders[] = {{"Nmea", ReceiverStream, Navigate, 2000}};
INSTANTIATE_TEST_SUITE_P(Receivers, Mutants, testing::ValuesIn(kReceiverReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
