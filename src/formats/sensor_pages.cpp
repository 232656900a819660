#include "formats/sensor_pages.h"

#include <algorithm>
#include <optional>

#include "formats/crc16.h"
#include "platform/bytes.h"
#include "platform/text.h"

namespace qelora::formats {
namespace {

constexpr int kStructureHeaderBytes = sizeof(StructureHeader);
constexpr int kSectionsInArea = 3;

struct PageHead {
  StructureHeader header;
  char name[12] = {};
  char title[48] = {};
};
static_assert(sizeof(PageHead) == 68);

/// A list's length and entries follow it.
struct FieldHead {
  std::uint16_t type : 5 = 0;
  std::uint16_t count : 10 = 0;
  std::uint16_t writable : 1 = 0;
  char caption[46] = {};
};
static_assert(sizeof(FieldHead) == 48);

/// 0 for a type without a list.
int ChoiceBytes(FieldType type) {
  using enum FieldType;
  if (type == kFloatList || type == kInt32List) return 4;
  return type == kTextList || type == kChoice ? 16 : 0;
}

template <typename Value>
std::optional<Value> TakeFront(QByteArrayView& bytes) {
  if (bytes.size() < qsizetype{sizeof(Value)}) return std::nullopt;
  return platform::FromBytes<Value>(std::exchange(bytes, bytes.sliced(sizeof(Value))));
}

std::optional<SensorField> TakeField(QByteArrayView& descriptors) {
  const auto head = TakeFront<FieldHead>(descriptors);
  if (!head || head->count == 0) return std::nullopt;
  SensorField field{platform::ReadField(head->caption), static_cast<FieldType>(head->type), head->count,
                    head->writable != 0};
  const int choice_bytes = ChoiceBytes(field.type);
  if (choice_bytes == 0) return field;
  const auto choices = TakeFront<std::uint32_t>(descriptors);
  if (!choices || *choices > descriptors.size() / choice_bytes) return std::nullopt;
  for (std::uint32_t index = 0; index < *choices; ++index) {
    field.choices << descriptors.first(choice_bytes).toByteArray();
    descriptors = descriptors.sliced(choice_bytes);
  }
  return field;
}

SensorPage ReadPage(QByteArrayView description, const SensorStructure& values) {
  const auto head = platform::FromBytes<PageHead>(description);
  SensorPage page{platform::ReadField(head.name), platform::ReadField(head.title), values, {}};
  if (!TakeFront<PageHead>(description)) return page;
  const int end = values.offset + values.size;
  for (int offset = values.offset + kStructureHeaderBytes; offset < end;) {
    std::optional<SensorField> field = TakeField(description);
    if (!field || offset + field->Bytes() > end) break;
    field->offset = std::exchange(offset, offset + field->Bytes());
    page.fields.push_back(std::move(*field));
  }
  return page;
}

}  // namespace

std::vector<SensorStructure> WalkStructures(QByteArrayView area) {
  std::vector<SensorStructure> structures;
  for (int offset = 0, section = 0; offset + kStructureHeaderBytes <= area.size() && section < kSectionsInArea;) {
    const auto header = platform::FromBytes<StructureHeader>(area.sliced(offset));
    const int size = header.size;
    if ((size == 0 && header.type != 0) || offset + size > area.size()) break;
    if (size == 0) ++section;
    if (size >= kStructureHeaderBytes) structures.push_back({offset, size, static_cast<int>(header.type), section});
    offset += size == 0 ? kStructureHeaderBytes : size;
  }
  return structures;
}

int ElementBytes(FieldType type) {
  constexpr std::array kBytesOfType{0, 1, 2, 4, 2, 4, 4, 4, 4, 1, 4, 4, 4, 8, 8, 4, 6, 4, 8};
  const auto index = static_cast<std::size_t>(type);
  return index < kBytesOfType.size() ? kBytesOfType[index] : 0;
}

std::vector<SensorPage> ReadSensorPages(QByteArrayView values, QByteArrayView descriptions) {
  std::vector<SensorStructure> undescribed = WalkStructures(values);
  std::vector<SensorPage> pages;
  for (const SensorStructure& description : WalkStructures(descriptions)) {
    const auto described = std::ranges::find(undescribed, description.type, &SensorStructure::type);
    if (described == undescribed.end()) continue;
    pages.push_back(ReadPage(description.In(descriptions), *described));
    undescribed.erase(described);
  }
  return pages;
}

QByteArray DescribeSensorPage(int type, const QString& name, const QString& title,
                              std::span<const SensorField> fields) {
  QByteArray descriptors;
  for (const SensorField& field : fields) {
    FieldHead head{static_cast<std::uint16_t>(field.type), static_cast<std::uint16_t>(field.count), field.writable};
    platform::WriteField(head.caption, field.caption);
    descriptors.append(platform::BytesOf(head));
    const int choice_bytes = ChoiceBytes(field.type);
    if (choice_bytes == 0) continue;
    descriptors.append(platform::BytesOf(static_cast<std::uint32_t>(field.choices.size())));
    for (const QByteArray& choice : field.choices) descriptors += choice.leftJustified(choice_bytes, '\0', true);
  }
  PageHead head{{static_cast<std::uint32_t>(sizeof head + descriptors.size()), static_cast<std::uint32_t>(type), 1}};
  platform::WriteField(head.name, name);
  platform::WriteField(head.title, title);
  return descriptors.prepend(platform::BytesOf(head));
}

std::uint16_t CommitCrc(std::uint64_t serial, QByteArrayView structure) {
  auto header = platform::FromBytes<StructureHeader>(structure);
  header.status = StructureStatus::kCommit;
  std::uint16_t crc = TableCrc16(platform::BytesOf(serial));
  crc = TableCrc16(platform::BytesOf(header).first(offsetof(StructureHeader, crc)), crc);
  return TableCrc16(structure.sliced(kStructureHeaderBytes), crc);
}

}  // namespace qelora::formats
