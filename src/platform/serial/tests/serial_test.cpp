#include <gtest/gtest.h>
#include <unistd.h>

#include <QFileInfo>

#include "platform/registry.h"
#include "platform/serial/serial_line.h"
#include "support/home.h"
#include "support/serial/serial_peer.h"
#include "support/wait.h"

namespace qelora::platform {
namespace {

using test::kPatience;
using test::SerialPeer;

TEST(SerialPorts, TheRegistryNamesThemInTheOrderOfTheirNumbers) {
  const RegistryKey key(Hive::kLocalMachine, kSerialPortsKey);
  for (const QString name : {"COM12", "com7", "COM", "LPT1", "COM3"}) key.Write(name, "/dev/" + name);
  EXPECT_EQ(ListSerialPorts(),
            (std::vector<SerialPort>{{"COM3", "/dev/COM3"}, {"com7", "/dev/com7"}, {"COM12", "/dev/COM12"}}));
}

TEST(SerialPorts, ADeviceHasItsNumberWhateverElseIsPluggedIn) {
  EXPECT_EQ(DefaultPortName("ttyS0"), "COM1");
  EXPECT_EQ(DefaultPortName("ttyUSB2"), "COM13");
  EXPECT_EQ(DefaultPortName("ttyACM0"), "COM51");
  for (const char* other : {"ttyS10", "ttySAC0", "rfcomm0"}) EXPECT_FALSE(DefaultPortName(other)) << other;
}

TEST(SerialLine, DiscoveryPassesOverMissingTakenAndForeignPorts) {
  const auto echo = [](const QByteArray& received) { return received; };
  RegistryKey(Hive::kLocalMachine, kSerialPortsKey).Write("COM1", "/nonexistent");
  const SerialPeer taken("COM2", echo);
  const SerialPeer foreign("COM3", [](const QByteArray& received) { return received.toUpper(); });
  const SerialPeer wanted("COM4", echo), second("COM5", echo);
  const auto holder = SerialLine::Open(ListSerialPorts()[1], 9600);
  ASSERT_TRUE(holder);

  const auto line = FindSerialLine(
      2400, [](SerialLine& candidate) { return candidate.Write("a", kPatience) && candidate.Read(kPatience) == "a"; });
  ASSERT_TRUE(line);
  EXPECT_EQ(line->Name(), "COM4");
  EXPECT_TRUE(SerialLine::Open(ListSerialPorts()[2], 9600)) << "the foreign port is free again";
}

TEST(SerialLine, DiscoveryComesBackToAPortThatAnotherProgramIsTrying) {
  const SerialPeer wanted("COM1"), foreign("COM2");
  auto other_program = SerialLine::Open(ListSerialPorts()[0], 9600);
  const auto line = FindSerialLine(9600, [&](const SerialLine& candidate) {
    other_program.reset();
    return candidate.Name() == "COM1";
  });
  EXPECT_TRUE(line);
}

TEST(SerialLine, ALockLeftByAnotherUsersKilledProgramBlocksNobody) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can act as two users";
  constexpr uid_t kOtherUser = 4242;
  const SerialPeer peer("COM1");
  SerialPort port = ListSerialPorts()[0];
  port.device = QFileInfo(port.device).canonicalFilePath();  // The link lies in this user's home.
  ASSERT_EQ(::chown(qPrintable(port.device), kOtherUser, kOtherUser), 0);
  const QString lock = test::WriteFile("/var/lock/LCK..pts_" + port.device.section('/', -1), "2147483647\n");
  ASSERT_EQ(::seteuid(kOtherUser), 0);
  const auto line = SerialLine::Open(port, 9600);
  EXPECT_TRUE(line);
  EXPECT_FALSE(SerialLine::Open(port, 9600));
  ASSERT_EQ(::seteuid(0), 0);
  EXPECT_FALSE(SerialLine::Open(port, 9600)) << "root removes that lock, and may open any device";
}

TEST(SerialLine, AWaitEndsWhenThePortIsUnpluggedAndGoesOnWhenItIsBack) {
  std::optional<SerialPeer> peer;
  const auto plug_in = [&] { peer.emplace("COM1", [](const QByteArray& received) { return received; }); };
  plug_in();
  const auto line = SerialLine::Open(ListSerialPorts()[0], 9600);
  ASSERT_TRUE(line);
  peer.reset();
  EXPECT_EQ(line->Read(std::chrono::hours(1)), "");
  EXPECT_FALSE(line->IsOpen()) << "a program that only listens learns it too";
  EXPECT_FALSE(line->Write("a", std::chrono::hours(1)));
  EXPECT_FALSE(line->IsOpen());
  const SerialPeer other("COM2");  // It takes the device's old name.
  plug_in();
  EXPECT_TRUE(line->Write("b", kPatience));
  EXPECT_EQ(line->Read(kPatience), "b");
}

TEST(SerialLine, FollowsItsInstrumentToAnotherPort) {
  const auto echo = [](const QByteArray& received) { return received; };
  const auto repeats = [](SerialLine& line) { return line.Write("a", kPatience) && line.Read(kPatience) == "a"; };
  std::optional<SerialPeer> instrument(std::in_place, "COM2", echo);
  const auto line = FindSerialLine(9600, repeats);
  ASSERT_TRUE(line);
  instrument.reset();
  EXPECT_EQ(line->Read(kPatience), "");
  const SerialPeer foreign("COM2", [](const QByteArray& received) { return received.toUpper(); });
  instrument.emplace("COM7", echo);
  EXPECT_TRUE(test::WaitFor([&] { return repeats(*line); }));
  EXPECT_EQ(line->Name(), "COM7");
}

}  // namespace
}  // namespace qelora::platform
