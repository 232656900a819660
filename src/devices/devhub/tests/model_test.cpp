#include <gmock/gmock.h>

#include <cmath>

#include "devices/devhub/converter/clipboard_item.h"
#include "devices/devhub/converter/crawler.h"
#include "devices/devhub/model/names.h"
#include "devices/devhub/pages/sensor_tabs.h"
#include "platform/bytes.h"
#include "support/devices/devices.h"
#include "support/home.h"
#include "support/rig.h"

namespace qelora::devhub {
namespace {

using formats::FieldType;

TEST(Factory, MakesAncestorsFirstAndSweepsWhatWasNotSeen) {
  factory nodes;
  QStringList events;
  QObject::connect(&nodes, &factory::added,
                   [&](object* node) { events << node->name + QString::number(static_cast<int>(node->kind)); });
  QObject::connect(&nodes, &factory::removed, [&](object* node) { events << '-' + node->name; });
  const QString key = ChannelKey("A;B", "C;D|1%3B", 3);
  nodes.get(key, Kind::kSensorChannel, [](object&) {});
  nodes.get("E", Kind::kModule, [](object&) {});
  nodes.get(key, Kind::kSensorChannel, [](object&) { FAIL(); });
  EXPECT_EQ(std::exchange(events, {}), QStringList({"A3", "B4", "C;D|1%3B5", "E1"}));

  nodes.root().mark_present(false);
  nodes.root().mark_changed(false);
  nodes.find("E")->mark_present(true);
  nodes.sweep();
  EXPECT_THAT(events, testing::UnorderedElementsAre("-A", "-B", "-C;D|1%3B"));
  EXPECT_TRUE(nodes.root().changed && nodes.root().children.size() == 1 && !nodes.contains(key));
}

TEST(ModuleCrawler, AnEditThatIsNotSavedYetPassesToTheInputsNextNode) {
  const test::Rig rig({.inputs = {test::Dc(0)}});
  factory nodes;
  converter::crawler crawler(nodes);
  const auto crawl = [&](const QString& name, float sense) -> converter::channel& {
    const QString key = ChannelKey("M", name, 0);
    nodes.root().mark_present(false);
    crawler.run({{{"M", {}, {{.key = key, .description = {.name = name, .sense = sense}}}}}, {}}, nullptr);
    nodes.sweep();
    return *nodes.find(key)->channel;
  };
  crawl("first", 1).set_sense(2);
  EXPECT_EQ(crawl("second", 1).sense(), 2);
}

TEST(UnsavedDescription, IsShownUntilTheServerHasReadTheFileAndGivesWayToWhatIsStoredLater) {
  using converter::Description;
  const test::Home home;
  converter::UnsavedSettings unsaved;
  formats::DeviceConfig device{"", 15, 4242, {}, {{}}};
  const converter::Input input{15, 4242, 0};
  const Description old = converter::DescriptionIn(device.channels[0]);
  const auto set_sense = [&](float sense) {
    unsaved.Describe(input, old, [&](Description& description) { description.sense = sense; });
    unsaved.Confirm();
  };
  const auto store = [&](float sense) {
    device.channels[0].Sense = sense;
    test::SaveDevicesConfig(device);
    unsaved.Follow();
  };
  store(1);
  set_sense(2);
  set_sense(1);
  EXPECT_FALSE(unsaved.HasUnsaved()) << "undone";

  set_sense(2);
  store(3);
  EXPECT_EQ(unsaved.Over(input, old).sense, 2) << "not saved yet";
  store(2);
  EXPECT_FALSE(unsaved.HasUnsaved());
  EXPECT_EQ(unsaved.Over(input, old).sense, 2) << "the server has not read it yet";
  set_sense(1);
  EXPECT_TRUE(unsaved.HasUnsaved()) << "the file must change back";
  store(1);
  store(3);
  EXPECT_EQ(unsaved.Over(input, old).sense, 3);
}

TEST(Names, RangesAreCutAndCodesWithoutANameStayNumbers) {
  const std::pair<double, float> ranges[] = {{1234.5, 1200}, {-0.04567, 0.045f}, {9.9999995, 10}, {0.1, 0.1f},
                                             {0, 0},         {INFINITY, 0}};
  for (const auto& [range, shown] : ranges) EXPECT_FLOAT_EQ(converter::CutToTwoDigits(range), shown) << range;
  EXPECT_EQ(QStringList({model_name(2), model_name(19), model_name(37), model_name(38), kind_name(-1), kind_name(19)})
                .join('|'),
            "2|QEL SIMPLE_UART|Vinto-AI-v|38|Не определен|Сейсмостанция");
}

TEST(ClipboardItem, HasItsFixedLayoutAndOnlyASoundOneIsTaken) {
  converter::channel::clipboard record{true, {QString(70, 'n'), "g", 1, 2, -2, 0.5f}, true, 2};
  const QByteArray item = converter::EncodeClipboardItem(record);
  EXPECT_EQ(item.left(4).toHex() + item.mid(128, 8).toHex(),
            "01006e00"
            "6e00000067000000");
  EXPECT_EQ(item.mid(260).toHex(),
            "00000000"
            "0000803f00000040000000c00000003f"
            "0100000002000000");
  record.description.name.truncate(64);
  EXPECT_EQ(converter::DecodeClipboardItem(item), record);
  for (const QByteArray& bad : {item + '\0', item.chopped(1), QByteArray(item).replace(130, 1, "n"),
                                QByteArray(item).replace(272, 4, platform::BytesOf(NAN))}) {
    EXPECT_FALSE(converter::DecodeClipboardItem(bad));
  }
}

TEST(SensorParameter, TakesOnlyWhatFitsItsTypeAndItsRoom) {
  const struct {
    FieldType type;
    int count;
    const char* typed;
    const char* shown;
  } cases[] = {{FieldType::kText, 8, "ABCDEFGHIJ", "ABCDEFG"},
               {FieldType::kInt16, 1, "-32768", "-32768"},
               {FieldType::kInt16, 1, "32768", "0"},
               {FieldType::kUint16, 1, "-1", "0"},
               {FieldType::kUint32, 1, "4294967295", "4294967295"},
               {FieldType::kInt32, 1, "1x", "0"},
               {FieldType::kFloat, 1, "2.5e-7", "2.5e-07"},
               {FieldType::kFloat, 1, "nan", "0"},
               {FieldType::kFloatList, 1, "0.1", "0.100000001"},
               {FieldType::kChoice, 1, "1", "b"},
               {FieldType::kChoice, 1, "2", "a"},
               {FieldType::kTime, 1, "31.03.2024 02:30", "31.03.2024 02:30"},
               {FieldType::kTime, 1, "31.12.1969 10:00", "01.01.1970 00:00"},
               {FieldType::kHex32, 1, "BeeF", "beef"},
               {FieldType::kHex64, 1, "ffffffffffffffff", "ffffffffffffffff"},
               {FieldType::kInt64, 1, "-5000000000", "-5000000000"},
               {FieldType::kModel, 1, "5", "UNKNOWN"},
               {FieldType{25}, 1, "5", ""}};
  for (const auto& [type, count, typed, shown] : cases) {
    const auto map = std::make_shared<formats::SensorMap>();
    const formats::SensorField field{"", type, count, true, {"a", "b"}, 8};
    const vinto::param param(map, field);
    param.set_value_text(typed);
    EXPECT_EQ(param.value_text(), shown) << typed;
    std::fill_n(&map->values[8], field.Bytes(), 0);
    EXPECT_EQ(map->values, formats::SensorMap::Area()) << typed;
  }
}

TEST(CalibrationCurve, RisesInXWithEachPointsOwnY) {
  using Point = vinto::param::Point;
  const auto map = std::make_shared<formats::SensorMap>();
  vinto::page page;
  for (int offset = 0; const Point point : {Point{3, 30}, {1, 10}, {2, NAN}, {1, 5}}) {
    page.params.emplace_back(map, formats::SensorField{"", FieldType::kPoint, 1, true, {}, offset += 8})
        .set_point(point);
  }
  EXPECT_EQ(CalibrationCurve(page), std::vector<Point>({{0, 0}, {1, 10}, {1, 5}, {3, 30}}));
}

}  // namespace
}  // namespace qelora::devhub
