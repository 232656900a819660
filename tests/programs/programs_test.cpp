#include <gtest/gtest.h>

#include <csignal>
#include <map>
#include <set>

#include "support/client/client.h"
#include "support/desktop.h"
#include "support/link/link.h"
#include "support/network.h"
#include "support/serial/serial_peer.h"
#include "support/sound.h"

namespace qelora::test {
namespace {

/// Some programs serve a fixed port, or look for others in all networks.
const bool kHasOwnNetwork = EnterOwnNetwork();

/// They run already, or find no list of modules. So they end at once.
const std::set<std::string> kWithoutWindow{"acqserver", "ethbroker", "mbbridge", "qxhost"};

/// What they publish on the example rig.
const std::map<std::string, const char*> kChannels{{"Filtration", "Фильтр 1"},
                                                   {"Regulator", "Генератор 1"},
                                                   {"Shock", "Генератор 2"},
                                                   {"chanmath", "А+ Sig_1_1"},
                                                   {"freqgauge", "Частота Sig_1_1"},
                                                   {"histview", "эксцесс"},
                                                   {"mainsnotch", "Фильтр 50 ГцSig_1_1"},
                                                   {"phasegauge", "Фаза Sig_1_1"},
                                                   {"randshake", "Генератор 2"},
                                                   {"rpmgauge", "Тахометр Sig_1_1"},
                                                   {"shockburst", "Генератор 2"},
                                                   {"straingauge", "Тенз. Sig_1_1"},
                                                   {"sweepshake", "генератор_синус"},
                                                   {"tempgauge", "Темп. Sig_1_1"},
                                                   {"thdgauge", "КНИ Sig_1_1"},
                                                   {"vibgauge", "Ускорение Подшипник"}};

/// All that a user may start.
std::vector<std::string> Programs() {
  std::vector<std::string> names;
  for (const QByteArray& line : ReadFile(QELORA_PROGRAMS).split('\n')) {
    if (!line.isEmpty()) names.push_back(line.split(' ').front().toStdString());
  }
  return names;
}

class EachProgram : public testing::TestWithParam<std::string> {};

TEST_P(EachProgram, OpensItsWindowOnTheExampleRigAndEndsWhenAsked) {
  if (!kHasOwnNetwork) GTEST_SKIP() << kNoOwnNetwork;
  const ExtraAddress address("10.9.0.1");
  const SerialPeer silent_port("COM1");
  const FileSound sound;
  const Desktop desktop;
  qputenv("QELORA_RIG", QELORA_EXAMPLE_RIG);
  Client client;
  client.WaitForChannel("Изделие");

  Process program(QString::fromStdString(GetParam()));
  if (!kWithoutWindow.contains(GetParam())) {
    desktop.Focus(program.Id());
    if (const auto channel = kChannels.find(GetParam()); channel != kChannels.end()) {
      client.WaitForChannel(channel->second);
    }
    EXPECT_TRUE(program.IsRunning());
    program.Signal(SIGTERM);
  }
  EXPECT_EQ(program.WaitForExit(), 0);
}

INSTANTIATE_TEST_SUITE_P(, EachProgram, testing::ValuesIn(Programs()), [](const auto& info) { return info.param; });

}  // namespace
}  // namespace qelora::test
