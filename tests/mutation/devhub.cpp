// What the device manager takes from files, the clipboard, smart sensors and memory cards.

#include "devices/devhub/card/fat_drives.h"
#include "devices/devhub/converter/clipboard_item.h"
#include "devices/devhub/vinto/config.h"
#include "formats/sensors_config.h"
#include "mutation/reader.h"
#include "simulator/sensors/rig_board_bus.h"
#include "simulator/sensors/sensor_areas.h"

namespace qelora::test {
namespace {

QByteArray SensorDatabaseFile() {
  const QString path = ScratchPath(formats::kSensorsConfigName);
  EXPECT_TRUE(
      formats::WriteSensors(path, std::vector(2, formats::SensorRecord{"Ось", "g", 0.1f, 1, 2, 1, 0, "curve"})));
  return ReadFile(path);
}

bool ReadSensorDatabase(const QByteArray& bytes) {
  return !formats::ReadSensors(AsFile(bytes)).is_damaged;
}

QByteArray CopiedChannel() {
  return devhub::converter::EncodeClipboardItem({true, {"Ось", "g", 0.1f, 1, 0, 1}});
}

bool PasteChannel(const QByteArray& bytes) {
  return devhub::converter::DecodeClipboardItem(bytes).has_value();
}

QByteArray SensorDescriptions() {
  return simulator::BuildSensorAreas({.channels = {}}).descriptions;
}

/// Shows and edits every parameter.
bool EditSensor(const QByteArray& bytes) {
  const QByteArray values = simulator::BuildSensorAreas({.channels = {}}).values;
  const auto map = std::make_shared<formats::SensorMap>();
  std::ranges::copy(values, map->values.begin());
  std::ranges::copy(bytes.left(formats::kSensorAreaBytes), map->descriptions.begin());
  map->value_bytes = static_cast<std::int32_t>(values.size());
  map->description_bytes = static_cast<std::int32_t>(bytes.size());
  const devhub::vinto::config pages = devhub::vinto::decode(map);
  for (const devhub::vinto::page& page : pages) {
    for (const devhub::vinto::param& param : page.params) {
      param.set_value_text(param.value_text() + param.choices().join('1'));
      param.set_point(param.point());
    }
  }
  EXPECT_TRUE(std::all_of(map->values.begin() + values.size(), map->values.end(), [](char byte) { return byte == 0; }));
  return !pages.empty();
}

/// The boot sector, table and root of a FAT12 volume of 16 sectors, with the directory D in cluster 2.
QByteArray CardStart() {
  QByteArray card(3 * devhub::card::kSectorBytes, 0);
  card.replace(11, 13, QByteArray::fromHex("0002 01 0100 01 1000 1000 f8 0100")).replace(54, 3, "FAT");
  card.replace(510, 7, QByteArray::fromHex("55aa f8ffff ff0f"));
  return card.replace(1024, 12, "D          \x10").replace(1050, 1, "\x02");
}

bool WriteOntoCard(const QByteArray& bytes) {
  using namespace devhub::card;
  AsFile(bytes.leftJustified(16 * kSectorBytes, 0), "card");
  const QString rig = AsFile(R"({"boards": [{"kind": "spi", "card": "card", "sensors": []}]})");
  FatDrives drives([&] { return std::make_unique<simulator::RigBoardBus>(rig, platform::SystemClock(), nullptr); });
  FatVolume volume;
  drives.MountVolume(&volume, 0);
  FatFile file;
  qsizetype written = 0;
  return drives.FatCreateFile(file, "d/A long name") == FatResult::kOk &&
         file.FatWrite(QByteArray(1500, 'x'), written) == FatResult::kOk && file.FatSync() == FatResult::kOk;
}

constexpr Reader kDeviceManagerReaders[] = {{"SensorDatabase", SensorDatabaseFile, ReadSensorDatabase},
                                            {"ChannelClipboard", CopiedChannel, PasteChannel},
                                            {"SensorParameters", SensorDescriptions, EditSensor},
                                            {"MemoryCard", CardStart, WriteOntoCard, 60}};
INSTANTIATE_TEST_SUITE_P(DeviceManager, Mutants, testing::ValuesIn(kDeviceManagerReaders),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
