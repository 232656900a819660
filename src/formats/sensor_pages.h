#pragma once

// A smart sensor's parameters: a value area, and a description area that tells its pages and fields. See
// docs/formats/smart-sensors.md. Whatever is returned here lies wholly within the area that it came from.

#include <QByteArray>
#include <QByteArrayList>
#include <QString>
#include <cstdint>
#include <span>
#include <vector>

#include "formats/sensor_structures.h"

namespace qelora::formats {

/// A structure's place in an area.
struct SensorStructure {
  int offset = 0;
  int size = 0;  ///< With the header.
  int type = 0;
  int section = 0;  ///< How many separators stand before it.

  QByteArrayView In(QByteArrayView area) const { return area.sliced(offset, size); }
};

/// The chain of an area, up to its third separator or to the first structure that does not fit.
std::vector<SensorStructure> WalkStructures(QByteArrayView area);

enum class FieldType {
  kText = 1,
  kInt16 = 2,
  kInt32 = 3,
  kUint16 = 4,
  kUint32 = 5,
  kFloat = 6,
  kFloatList = 7,
  kInt32List = 8,
  kTextList = 9,
  kChoice = 10,  ///< The number of one of the texts of its list.
  kTime = 11,    ///< Seconds since 1970.
  kHex32 = 12,
  kInt64 = 13,
  kHex64 = 14,
  kIpAddress = 15,
  kMacAddress = 16,
  kModel = 17,
  kPoint = 18,  ///< Two floats, X and Y.
};

/// The size of one element; 0 for an unknown type.
int ElementBytes(FieldType type);

struct SensorField {
  QString caption;
  FieldType type = FieldType::kInt32;
  int count = 1;  ///< Of elements; for a text, its room with the terminator.
  bool writable = false;
  QByteArrayList choices = {};  ///< The list's entries as stored: 4 bytes of a number, or 16 of a text.
  int offset = 0;               ///< Of the first element, in the value area.

  int Bytes() const { return count * ElementBytes(type); }
};

struct SensorPage {
  QString name;  ///< Short, for a tab.
  QString title;
  SensorStructure values;
  std::vector<SensorField> fields;
};

/// The n-th description of a type goes with the n-th value structure of that type; one without it gives no page.
std::vector<SensorPage> ReadSensorPages(QByteArrayView values, QByteArrayView descriptions);

/// The description structure of a page. The fields' offsets are not used.
QByteArray DescribeSensorPage(int type, const QString& name, const QString& title, std::span<const SensorField> fields);

/// The CRC with which the sensor of that serial number takes a whole structure as its new one.
std::uint16_t CommitCrc(std::uint64_t serial, QByteArrayView structure);

}  // namespace qelora::formats
