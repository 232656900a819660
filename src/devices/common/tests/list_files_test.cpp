#include "devices/common/list_files.h"

#include <gmock/gmock.h>

#include "devices/common/probe.h"
#include "support/home.h"

namespace qelora::devices {
namespace {

using test::ScratchPath;
using test::WriteFile;
using testing::ElementsAre;

std::vector<int> NumbersOf(const std::vector<NetDeviceEntry>& entries) {
  std::vector<int> numbers;
  for (const NetDeviceEntry& entry : entries) numbers.push_back(entry.dsp);
  return numbers;
}

TEST(DspNumbers, EachTypeCountsFrom67AndACorrectedEntryTakesAFreeOne) {
  std::vector<NetDeviceEntry> entries;
  for (const int type : {14, 20, 14, 14, 50, -1, 14})
    entries.push_back({.type = type, .dsp = 0, .address = "10.0.0.1"});
  entries[2].address = kNoAddress;
  AssignDspNumbers(entries);
  EXPECT_THAT(NumbersOf(entries), ElementsAre(67, 67, 0, 68, 0, 0, 69));

  CorrectType(entries, 0, 20);
  CorrectType(entries, 6, 14);
  CorrectType(entries, 4, 14);
  EXPECT_THAT(NumbersOf(entries), ElementsAre(68, 67, 0, 68, 67, 0, 69));
}

TEST(BrokerList, IsScannedAcrossLinesAndCountedByThem) {
  const QString path = ScratchPath(kBrokerListName);
  EXPECT_FALSE(ReadBrokerList(path));
  WriteFile(path, "19 70 5 6 10.0.0.2 1900 18\r\n 71 7 8 module.local 1808\r\n\r\n14 x\n \n");
  EXPECT_THAT(*ReadBrokerList(path), ElementsAre(NetDeviceEntry{19, 70, 5, 6, "10.0.0.2", 1900},
                                                 NetDeviceEntry{18, 71, 7, 8, kNoAddress, 1808},
                                                 NetDeviceEntry{14, 2, 0, 0, kNoAddress, 1808}));
  ASSERT_TRUE(WriteBrokerList(path, std::vector<NetDeviceEntry>(1030)));
  EXPECT_EQ(*ReadBrokerList(path), std::vector<NetDeviceEntry>(1024));
}

TEST(WizardFile, KeepsItsLabelsAndAllEntries) {
  const QString path = ScratchPath(kWizardSettingsName);
  WizardSettings settings{.count = 2, .only_checked = false};
  settings.entries[1023] = {19, 68, 1, 2, "10.0.0.9", 1900};
  ASSERT_TRUE(WriteWizardSettings(path, settings));
  const QByteArray bytes = test::ReadFile(path);
  EXPECT_TRUE(bytes.startsWith("\xEF\xBB\xBFКоличество подключаемых устройств:\r\n2\r\n"));
  EXPECT_EQ(bytes.count("\r\n"), 1029);
  const WizardSettings read = ReadWizardSettings(path);
  EXPECT_EQ(read.count, 2);
  EXPECT_FALSE(read.only_checked);
  EXPECT_EQ(read.entries, settings.entries);

  EXPECT_EQ(ReadWizardSettings(WriteFile(path, "a\n-3\n")).count, 0);
  const WizardSettings cut = ReadWizardSettings(WriteFile(path, "a\n5000 b\nc\n7\nd\n19 68 5"));
  EXPECT_EQ(cut.count, 1024);
  EXPECT_EQ(cut.entries[0], (NetDeviceEntry{19, 68, 5}));
}

TEST(BluetoothFile, GivesEachSlotItsOwnTimeouts) {
  const QString path = ScratchPath(kBtSettingsName);
  BtSettings settings = ReadBtSettings(path);
  settings[9] = {7, 8};
  ASSERT_TRUE(WriteBtSettings(path, settings));
  EXPECT_TRUE(test::ReadFile(path).endsWith("\r\n2000 1500 \r\n7 8 \r\n"));
  EXPECT_EQ(ReadBtSettings(path), settings);
}

TEST(ArpTable, OnlyACompleteEntryWithOurPrefixTellsAType) {
  const CArpTable table(WriteFile(ScratchPath("arp"),
                                  "IP address   HW type  Flags  HW address         Mask  Device\n"
                                  "10.0.0.11    0x1      0x2    00:bd:67:0e:00:01  *     eth0\n"
                                  "10.0.0.2     0x1      0x2    00:bd:67:00:00:01  *     eth0\n"
                                  "10.0.0.3     0x1      0x2    00:bd:68:0e:00:01  *     eth0\n"
                                  "10.0.0.4     0x1      0x0    00:bd:67:0e:00:01  *     eth0\n"
                                  "10.0.0.5     0x1      0x6    00:bd:67:f0:00:01  *     eth0\n"));
  const std::pair<const char*, int> cases[] = {{"10.0.0.11", 14}, {"10.0.0.1", 0}, {"10.0.0.2", 0},
                                               {"10.0.0.3", 0},   {"10.0.0.4", 0}, {"10.0.0.5", 240}};
  for (const auto& [address, type] : cases) EXPECT_EQ(table.DeviceTypeOf(address), type) << address;
}

}  // namespace
}  // namespace qelora::devices
