#include <gmock/gmock.h>

#include <QSignalSpy>
#include <cmath>

#include "support/client/client.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora {
namespace {

using test::Rms;

TEST(Live, ConnectStartsTheServerAndReadsCalibratedSamples) {
  const test::Rig rig({.inputs = {test::Sine(100, 1)}});
  test::Client client;

  ASSERT_EQ(client.QuanChan(), 1);
  EXPECT_EQ(client.Commentary(0), "Sig_1_1");
  EXPECT_EQ(client.Conversion(0), "mV");
  EXPECT_EQ(client.Frequency(0), 25'000);
  EXPECT_EQ(client.MaxLevel(0), 10'000);
  EXPECT_NEAR(client.MinLevel(0), 0.3052, 1e-4);
  EXPECT_EQ(client.ChannelId(0), 278'007'552);
  EXPECT_NEAR(Rms(client.ReadNext(0, 2500)), 707.1, 0.707);
  EXPECT_NEAR(client.CurLevel(0), 0.1, 0.01);
}

}  // namespace
}  // namespace qelora
