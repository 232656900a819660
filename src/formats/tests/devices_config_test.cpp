#include "formats/devices_config.h"

#include <gmock/gmock.h>

#include <QFile>

#include "support/home.h"

namespace qelora::formats {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

QString ConfigFile(const QByteArray& text) {
  return test::WriteFile(test::ScratchPath(kDevicesConfigName), text);
}

DeviceConfig Accelerometer() {
  DeviceConfig device;
  device.name = "KALDA № 7";
  device.type = 15;
  device.serial = 7;
  device.settings.Channel = 0x8000'0003;
  device.settings.KodAmplify = {1, 2, 3};
  device.settings.ExtOporFreq = 0.1;
  device.settings.MasterSync = -1;
  device.channels = {{.id = 0, .name = "Ось <X>", .units = "g", .Sense = 0.125, .Reference = 0.5}};
  return device;
}

TEST(DevicesConfig, ReadsWhatIsThereAndZeroForTheRest) {
  const auto devices = ReadDevicesConfig(ConfigFile(R"(<Config>
      <Device type="15"><Rate>9</Rate></Device>
      <Device type="15" serial="7">
        <Channel> 11 </Channel><Rate>fast</Rate><KodAmplify>1, 2,3</KodAmplify><PRUS>1,x</PRUS>
        <Channels>
          <Channel id="3" name="Ось X" units="g"><Sense>0.1</Sense><Shift>nan</Shift></Channel>
          <Channel name="second"/>
        </Channels>
      </Device>
      <Device type="15" serial="7"><Channel>1</Channel></Device></Config>)"));

  EXPECT_EQ(FindDevice(devices, 15, 0), nullptr);
  EXPECT_EQ(FindDevice(devices, 14, 7), nullptr);
  const DeviceConfig* device = FindDevice(devices, 15, 7);
  ASSERT_NE(device, nullptr);
  EXPECT_EQ(device->settings.Channel, 11u);
  EXPECT_EQ(device->settings.Rate, 0u);
  EXPECT_THAT(device->settings.KodAmplify, ElementsAre(1, 2, 3));
  EXPECT_TRUE(device->settings.PRUS.empty());
  EXPECT_EQ(device->FindChannel(0), nullptr);
  EXPECT_EQ(device->FindChannel(1)->name, "second");
  EXPECT_EQ(*device->FindChannel(3),
            (ChannelConfig{.id = 3, .name = "Ось X", .units = "g", .Sense = 0.1, .Amplify = 0, .Reference = 0}));
}

TEST(DevicesConfig, AShortOrBrokenFileHoldsNoDevices) {
  const QByteArray device = R"(<Config><Device type="15" serial="7"/>)";
  const QByteArray padding(100, ' ');
  EXPECT_EQ(ReadDevicesConfig(ConfigFile(device + padding + "</Config>")).size(), 1u);
  EXPECT_TRUE(ReadDevicesConfig(ConfigFile(device + "</Config>")).empty());
  EXPECT_TRUE(ReadDevicesConfig(ConfigFile(device + padding)).empty());
}

TEST(DevicesConfig, AFileWhoseShareFailsIsNotAMissingOne) {
  const QString path = test::ScratchPath("devices.cfg");
  EXPECT_EQ(LoadDevicesConfig(path), std::vector<DeviceConfig>());
  ASSERT_TRUE(QFile::link(path, path));  // The system finds no end of it, and fails.
  EXPECT_EQ(LoadDevicesConfig(path), std::nullopt);
}

TEST(DevicesConfig, ReplacesAnOlderVersionAndReadsItsOwnOutput) {
  const QString path = ConfigFile(R"(<Config version="1.1"><Device type="1" serial="1"/></Config>)");
  const std::vector devices = {Accelerometer()};
  ASSERT_TRUE(MergeIntoDevicesConfig(path, devices));

  EXPECT_EQ(ReadDevicesConfig(path), devices);
  const std::string text = test::ReadFile(path).toStdString();
  EXPECT_THAT(text, StartsWith("<?xml version=\"1.0\"?>\n<Config version=\"1.2\">\n"
                               "    <Device name=\"KALDA № 7\" type=\"15\" serial=\"7\">\n"
                               "        <typeADC>0</typeADC>\n        <Channel>2147483651</Channel>\n"));
  EXPECT_THAT(text, HasSubstr("<ExtOporFreq>0.10000000000000001</ExtOporFreq>"));

  ASSERT_TRUE(MergeIntoDevicesConfig(path, devices));
  EXPECT_EQ(test::ReadFile(path).toStdString(), text);
  EXPECT_FALSE(MergeIntoDevicesConfig(path + "/not a folder", devices));
}

TEST(DevicesConfig, ADamagedFileIsKeptBesideItsReplacement) {
  const QByteArray slip = R"(<Config version="1.2"><Device type="14" serial="7 name="mine"/></Config>)";
  const QString path = ConfigFile(slip);
  ASSERT_TRUE(MergeIntoDevicesConfig(path, std::vector{Accelerometer()}));
  EXPECT_EQ(test::ReadFile(path + ".bak"), slip);
}

TEST(DevicesConfig, AFileThatCannotBeReadIsNotReplaced) {
  constexpr qint64 kTooLongToRead = 1 << 30;  // Rights would not stop root.
  QFile file(ConfigFile("<Config/>"));
  ASSERT_TRUE(file.resize(kTooLongToRead));
  EXPECT_FALSE(MergeIntoDevicesConfig(file.fileName(), std::vector{Accelerometer()}));
  EXPECT_EQ(file.size(), kTooLongToRead);
}

TEST(DevicesConfig, MergingKeepsForeignContentAndSwitchedOffChannels) {
  const QString path = ConfigFile(R"(<Config version="1.2"><Device type="14" serial="7"/>
      <Device type="15" serial="7"><Note>mine</Note>
        <Channels><Channel id="0" name="old"><Sense>2</Sense></Channel></Channels></Device></Config>)");
  DeviceConfig device = Accelerometer();
  device.channels[0].enabled = false;
  device.channels.push_back({.id = 1, .name = "new", .units = "g", .Sense = 0.1, .Reference = -1});
  ASSERT_TRUE(MergeIntoDevicesConfig(path, std::span(&device, 1)));

  EXPECT_EQ(ReadDevicesConfig(path).size(), 2u);
  const std::string text = test::ReadFile(path).toStdString();
  for (const char* kept : {"<Note>mine</Note>", R"(<Channel id="0" name="old" enabled="false">)", "<Sense>2</Sense>",
                           "<Sense>0.100000001</Sense>", "<Reference>0</Reference>"}) {
    EXPECT_THAT(text, HasSubstr(kept));
  }
  EXPECT_THAT(text, Not(HasSubstr("Ось")));
}

TEST(DevicesConfig, MergesIntoTheChannelThatItReads) {
  const QString path = ConfigFile(R"(<Config version="1.2"><Device type="15" serial="7"><Channels>
      <Channel name="by place"/><Channel id=" 2" name="by number"/></Channels></Device></Config>)");
  DeviceConfig device = Accelerometer();
  device.channels = {{.id = 2, .name = "c", .units = "g"}, {.id = 0, .name = "a", .units = "g"}};
  ASSERT_TRUE(MergeIntoDevicesConfig(path, std::span(&device, 1)));
  const std::vector<DeviceConfig> merged = ReadDevicesConfig(path);
  EXPECT_EQ(merged.at(0).channels.size(), 2u);
  EXPECT_EQ(merged[0].FindChannel(0)->name, "a");
  EXPECT_EQ(merged[0].FindChannel(2)->name, "c");
}

}  // namespace
}  // namespace qelora::formats
