#include "gateways/mbbridge/parameter_write.h"

#include <algorithm>
#include <array>

#include "formats/sensor_pages.h"
#include "platform/bytes.h"

namespace qelora::mbbridge {
namespace {

using formats::SensorStructure;

constexpr int kBodyOffset = sizeof(formats::StructureHeader);
/// A sensor restarts after a change in the sections before this one.
constexpr int kFirstQuickSection = 2;
constexpr std::chrono::seconds kRestartPause{6};

constexpr int kBoardPageType = 485;
/// Each area of the board page ends in a zero word.
constexpr int kBoardPageTailBytes = 4;

struct BoardPageValues {
  formats::StructureHeader header;
  BoardSettings settings;
};

/// The structure's header as it was read, with the body that `area` has.
QByteArray WithBodyFrom(const SensorStructure& structure, QByteArrayView read, QByteArrayView area) {
  QByteArray bytes = structure.In(read).first(kBodyOffset).toByteArray().append(structure.In(area).sliced(kBodyOffset));
  if (structure.type == formats::kChannelStructure) {
    std::fill_n(bytes.begin() + kBodyOffset, std::min<qsizetype>(sizeof(float), bytes.size() - kBodyOffset), '\0');
  }
  return bytes;
}

/// The address that an edited structure gives the sensor, if it gives it a new one.
std::optional<int> NewNode(const SensorStructure& structure, QByteArrayView before, QByteArrayView after) {
  using formats::IdentityStructure;
  if (structure.type != formats::kIdentityStructure) return std::nullopt;
  const int node = platform::FromBytes<IdentityStructure>(after).node;
  return node == platform::FromBytes<IdentityStructure>(before).node ? std::nullopt : std::optional(node);
}

QByteArrayList StoredNumbers(std::initializer_list<std::int32_t> numbers) {
  QByteArrayList list;
  for (const std::int32_t number : numbers) list << platform::BytesOf(number).toByteArray();
  return list;
}

}  // namespace

ParameterWrite PlanParameterWrite(const ParameterAreas& read, QByteArrayView edited, int node, std::uint64_t serial,
                                  int chunk_registers) {
  ParameterWrite plan{{}, {}, {}, read.values};
  std::vector<formats::ModbusTransfer>* requests = &plan.requests;
  const auto write = [&](int byte_offset, QByteArrayView bytes) {
    requests->push_back(formats::WriteRegistersRequest(node, byte_offset / 2, bytes));
  };

  for (const formats::SensorPage& page : formats::ReadSensorPages(read.values, read.descriptions)) {
    const SensorStructure& structure = page.values;
    const QByteArray before = WithBodyFrom(structure, read.values, read.values);
    const QByteArray after = WithBodyFrom(structure, read.values, edited);
    if (before == after) continue;
    plan.values.replace(structure.offset, structure.size, after);
    if (structure.section < kFirstQuickSection) plan.pause = kRestartPause;

    const int status_offset = structure.offset + offsetof(formats::StructureHeader, status);
    write(status_offset, platform::BytesOf(formats::StructureStatus::kWriting));
    const int first_changed = static_cast<int>(std::ranges::mismatch(before, after).in1 - before.begin());
    const int end = (structure.offset + structure.size + 1) / 2 * 2;
    for (int offset = (structure.offset + first_changed) / 2 * 2; offset < end; offset += 2 * chunk_registers) {
      write(offset, plan.values.mid(offset, std::min(end - offset, 2 * chunk_registers)));
    }
    const std::array commit{static_cast<std::uint16_t>(formats::StructureStatus::kCommit),
                            formats::CommitCrc(serial, after)};
    write(status_offset, platform::BytesOf(commit));
    if (const std::optional<int> new_node = NewNode(structure, before, after)) {
      plan.new_node = new_node;
      node = *new_node;
      requests = &plan.requests_after_move;
      write(status_offset, platform::BytesOf(commit));
    }
  }
  return plan;
}

ParameterAreas BuildBoardPage(const BoardSettings& settings) {
  using enum formats::FieldType;
  const formats::SensorField fields[] = {
      {"Скорость обмена (бит/с)", kInt32List, 1, true,
       StoredNumbers({2400, 4800, 9600, 14400, 19200, 38400, 57600, 115200, 230400})},
      {"Контроль четности, (0-нет/1-есть)", kInt32List, 1, true, StoredNumbers({0, 1})},
      {"Заводской номер", kHex32}};
  const BoardPageValues values{{sizeof values, kBoardPageType, 1}, settings};
  const QByteArray tail(kBoardPageTailBytes, '\0');
  return {platform::BytesOf(values).toByteArray() + tail,
          formats::DescribeSensorPage(kBoardPageType, "RS-485", "Настройка  порта", fields) + tail};
}

BoardSettings ReadBoardPage(QByteArrayView values) {
  return platform::FromBytes<BoardPageValues>(values).settings;
}

}  // namespace qelora::mbbridge
