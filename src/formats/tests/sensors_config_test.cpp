#include "formats/sensors_config.h"

#include <gtest/gtest.h>

#include <QFile>

#include "support/home.h"

namespace qelora::formats {
namespace {

TEST(SensorsConfig, IsWrittenInItsFixedFormAndReadBack) {
  const QString path = test::ScratchPath(kSensorsConfigName);
  const std::vector<SensorRecord> sensors{{"Ось <X>", "м/с^2", 0.001f, 10, 2, 3e-5f, -1.5f, "curve 7"}};
  ASSERT_TRUE(WriteSensors(path, sensors));
  EXPECT_EQ(test::ReadFile(path),
            "<?xml version=\"1.0\"?>\n<Sensors>\n\t<Sensor name=\"Ось &lt;X>\" unit=\"м/с^2\">\n"
            "\t\t<Sense>0.00100000005</Sense>\n\t\t<Amplify>10</Amplify>\n\t\t<Preamplifier>2</Preamplifier>\n"
            "\t\t<Reference>2.99999992e-05</Reference>\n\t\t<Shift>-1.5</Shift>\n\t\t<AFCH>curve 7</AFCH>\n"
            "\t</Sensor>\n</Sensors>\n");
  EXPECT_EQ(ReadSensors(path).sensors, sensors);
  ASSERT_TRUE(WriteSensors(path, {}));
  EXPECT_FALSE(QFile::exists(path + ".bak"));
  EXPECT_FALSE(WriteSensors(path + "/below a file", sensors));
}

TEST(SensorsConfig, WhatCannotBeReadIsLeftOutAndKeptAsideByTheNextWrite) {
  const QByteArray rest = "<Amplify>1</Amplify><Preamplifier>0</Preamplifier><Reference>1</Reference><Shift>0</Shift>";
  const QByteArray good = "<Other name='good'><Sense>2</Sense>" + rest + "</Other>";
  const std::pair<QByteArray, std::size_t> cases[] = {
      {"<Sensors><Sensor>" + rest + "</Sensor>" + good + "</Sensors>", 1},
      {"<Sensors><Sensor><Sense>1,5</Sense>" + rest + "</Sensor>" + good + "</Sensors>", 1},
      {"<Sensors><Sensor><Sense>nan</Sense>" + rest + "</Sensor></Sensors>", 0},
      {"<Sensors>" + good, 0}};
  for (const auto& [text, count] : cases) {
    const QString path = test::WriteFile(test::ScratchPath(kSensorsConfigName), text);
    const std::vector<SensorRecord> sensors = ReadSensors(path).sensors;
    EXPECT_EQ(sensors, std::vector(count, SensorRecord{.name = "good", .sense = 2, .amplify = 1, .reference = 1}));
    ASSERT_TRUE(WriteSensors(path, sensors));
    EXPECT_EQ(test::ReadFile(path + ".bak"), text);
    EXPECT_FALSE(ReadSensors(path).is_damaged);
  }
}

}  // namespace
}  // namespace qelora::formats
