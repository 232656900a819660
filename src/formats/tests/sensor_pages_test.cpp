#include "formats/sensor_pages.h"

#include <gmock/gmock.h>

#include "formats/sensor_map.h"
#include "platform/bytes.h"

namespace qelora::formats {
namespace {

using testing::ElementsAre;
using testing::Field;

const QByteArray kSectionEnd(8, '\0');

QByteArray RawStructure(int type, const QByteArray& body) {
  const std::uint64_t header = (8 + body.size()) | type << 12;
  return platform::BytesOf(header).toByteArray() + body;
}

QByteArray RawPage(int type, const QByteArray& name, const QByteArray& descriptors = {}) {
  return RawStructure(type, name.leftJustified(12, '\0') + QByteArray("Title").leftJustified(48, '\0') + descriptors);
}

QByteArray RawField(int type, int count, bool writable, const char* list_hex = "") {
  const auto word = static_cast<std::uint16_t>(type | count << 5 | writable << 15);
  return platform::BytesOf(word).toByteArray() + QByteArray("\xC8\xEC\xFF").leftJustified(46, '\0') +
         QByteArray::fromHex(list_hex);
}

TEST(SensorPages, FieldsLieOneAfterTheOtherAndAreWrittenAsTheyAreRead) {
  const QByteArray description = RawPage(
      9, "Tab", RawField(1, 6, true) + RawField(8, 1, true, "02000000 60090000 c0120000") + RawField(18, 2, false));
  const auto pages = ReadSensorPages(RawStructure(5, "skip") + RawStructure(9, QByteArray(26, 'v')), description);
  ASSERT_EQ(pages.size(), 1u);
  const std::vector<SensorField>& fields = pages[0].fields;
  ASSERT_THAT(fields, ElementsAre(Field(&SensorField::offset, 20), Field(&SensorField::offset, 26),
                                  Field(&SensorField::offset, 30)));
  EXPECT_EQ(fields[0].caption, "Имя");
  EXPECT_EQ(platform::FromBytes<std::int32_t>(fields[1].choices.at(1)), 4800);
  EXPECT_EQ(fields[2].type, FieldType::kPoint);
  EXPECT_FALSE(fields[2].writable);
  // All but the page marker.
  EXPECT_EQ(DescribeSensorPage(9, pages[0].name, pages[0].title, fields).remove(2, 1),
            QByteArray(description).remove(2, 1));
}

TEST(SensorPages, StructuresOfOneTypePairInOrderUpToTheThirdSeparator) {
  const QByteArray value = RawStructure(208, "1234");
  const auto chain = [](const QByteArray& first, const QByteArray& second, const QByteArray& third) {
    return first + kSectionEnd + kSectionEnd + second + kSectionEnd + third;
  };
  const auto pages =
      ReadSensorPages(chain(value, value, value), chain(RawPage(208, "a"), RawPage(208, "b"), RawPage(208, "c")));
  ASSERT_EQ(pages.size(), 2u);
  EXPECT_EQ(pages[1].name, "b");
  EXPECT_EQ(pages[1].values.offset, 28);
  EXPECT_EQ(pages[1].values.section, 2);
}

TEST(SensorPages, NothingReachesBeyondItsStructureOrArea) {
  const QByteArray values = RawStructure(9, QByteArray(12, 'v'));
  for (const QByteArray& bad : {RawField(3, 0, true), RawField(3, 3, true), RawField(10, 1, true, "ffffffff"),
                                RawField(7, 1, true, "02000000 00000000"), RawField(3, 1, true).first(47)}) {
    EXPECT_EQ(ReadSensorPages(values, RawPage(9, "Tab", RawField(3, 1, true) + bad)).at(0).fields.size(), 1u);
  }
  EXPECT_TRUE(WalkStructures(values.chopped(1)).empty());
  EXPECT_TRUE(WalkStructures(QByteArray::fromHex("00100000 00000000") + values).empty());

  const auto map = std::make_unique<SensorMap>();
  map->value_bytes = 1 << 30;
  map->description_bytes = -1;
  EXPECT_EQ(map->Values().size(), 17'384);
  EXPECT_TRUE(map->Descriptions().isEmpty());
}

}  // namespace
}  // namespace qelora::formats
