#include "simulator/sensors/sensor_areas.h"

#include <array>

#include "formats/sensor_pages.h"
#include "platform/bytes.h"
#include "platform/text.h"

namespace qelora::simulator {
namespace {

using formats::FieldType;

template <typename Value>
QByteArray Stored(const Value& value) {
  return platform::BytesOf(value).toByteArray();
}

/// A field with its first value; a text is padded to its room.
struct Parameter {
  formats::SensorField field;
  QByteArray value;
};

Parameter Editable(const QString& caption, FieldType type, const QByteArray& value, const QByteArrayList& list = {}) {
  return {{caption, type, 1, true, list}, value};
}

Parameter Fixed(const QString& caption, FieldType type, const QByteArray& value) {
  return {{caption, type}, value};
}

Parameter EditableText(const QString& caption, int room, const QString& text, const QByteArrayList& list = {}) {
  return {{caption, list.isEmpty() ? FieldType::kText : FieldType::kTextList, room, true, list},
          platform::ToAnsi(text).left(room - 1)};
}

void AppendPage(SensorAreas& areas, int type, const QString& name, const QString& title,
                const std::vector<Parameter>& parameters) {
  std::vector<formats::SensorField> fields;
  QByteArray values;
  for (const auto& [field, value] : parameters) {
    fields.push_back(field);
    values += value.leftJustified(field.Bytes(), '\0');
  }
  const auto size = static_cast<std::uint32_t>(sizeof(formats::StructureHeader) + values.size());
  areas.values += Stored(formats::StructureHeader{size, static_cast<std::uint32_t>(type)}) + values;
  areas.descriptions += formats::DescribeSensorPage(type, name, title, fields);
}

void AppendSeparator(SensorAreas& areas) {
  areas.values += Stored(formats::StructureHeader());
  areas.descriptions += Stored(formats::StructureHeader());
}

void AppendChannel(SensorAreas& areas, const SensorChannelSpec& channel) {
  using enum FieldType;
  constexpr float kStepsInFullScale = 32768;
  AppendPage(areas, formats::kChannelStructure, "Измерения", "Параметры канала",
             {Fixed("Текущее значение", kFloat, {}), Editable("Частота, Гц", kFloat, Stored(channel.rate_hz)),
              EditableText("Единица измерения", 8, channel.unit), EditableText("Название", 32, channel.name),
              Fixed("Нижний предел", kFloat, Stored(-channel.max_level)),
              Editable("Верхний предел", kFloat, Stored(channel.max_level)),
              Editable("Опорное значение", kFloat, Stored(0.001f)), Fixed("Чувствительность", kFloat, Stored(1.0f)),
              Fixed("Разрешение", kFloat, Stored(channel.max_level / kStepsInFullScale))});
}

void AppendIdentityAndClock(SensorAreas& areas, const SmartSensorSpec& sensor) {
  using enum FieldType;
  AppendPage(areas, formats::kIdentityStructure, "Информация", "Сведения о датчике",
             {Fixed("Модель", kModel, Stored(1)), Fixed("Серийный номер", kHex64, Stored<std::uint64_t>(sensor.serial)),
              Fixed("Версия", kUint32, Stored(1)), Fixed("Исполнение", kUint32, {}), Fixed("Партия", kUint32, {}),
              EditableText("Место установки", 32, {}), Editable("Адрес", kInt32, Stored(sensor.node))});
  AppendPage(areas, formats::kClockStructure, "Часы", "Часы датчика",
             {Fixed("Время", kTime, {}), {{"Резерв", kUint32, 4}, {}}});
}

void AppendSampleSettings(SensorAreas& areas) {
  using enum FieldType;
  const QByteArrayList modes{platform::ToAnsi(u"Выключен"), platform::ToAnsi(u"Включён"), platform::ToAnsi(u"Авто")};
  AppendPage(
      areas, kSampleSettingsStructure, "Настройки", "Поля всех типов",
      {EditableText("Примечание", 16, "Пример"), Editable("Смещение", kInt16, Stored<std::int16_t>(-2)),
       Editable("Порог", kInt32, Stored(-3)), Editable("Порт", kUint16, Stored<std::uint16_t>(502)),
       Editable("Счётчик", kUint32, Stored(4'000'000'000u)), Editable("Коэффициент", kFloat, Stored(1.5f)),
       Editable("Частота среза, Гц", kFloatList, Stored(10.0f), {Stored(0.5f), Stored(10.0f), Stored(100.0f)}),
       Editable("Усиление", kInt32List, Stored(8), {Stored(1), Stored(8), Stored(64)}),
       EditableText("Ось", 16, "X", {"X", "Y", "Z"}), Editable("Фильтр", kChoice, Stored(1), modes),
       Editable("Дата поверки", kTime, Stored(1'700'000'000)), Editable("Маска", kHex32, Stored(0xBEEF)),
       Editable("Наработка", kInt64, Stored<std::int64_t>(-5'000'000'000)),
       Editable("Метка", kHex64, Stored<std::uint64_t>(0x1122334455667788)),
       Editable("IP-адрес", kIpAddress, Stored(0xC0A80001)),
       Fixed("MAC-адрес", kMacAddress, QByteArray::fromHex("02005e102030")), Fixed("Модель", kModel, Stored(1))});
}

void AppendCalibration(SensorAreas& areas) {
  std::vector<Parameter> points;
  for (const std::array<float, 2> point : {std::array{0.f, 0.5f}, {1.f, 2.f}, {2.f, 4.5f}, {3.f, 8.f}}) {
    points.push_back(Editable(QString("Точка %1").arg(points.size() + 1), FieldType::kPoint, Stored(point)));
  }
  AppendPage(areas, kCalibrationStructure, "Калибровка", "Калибровочная таблица", points);
}

}  // namespace

SensorAreas BuildSensorAreas(const SmartSensorSpec& sensor) {
  SensorAreas areas;
  for (const SensorChannelSpec& channel : sensor.channels) AppendChannel(areas, channel);
  for (int index = 0; index < sensor.event_channels; ++index) {
    areas.values += Stored(formats::StructureHeader{sizeof(formats::StructureHeader), formats::kEventChannelStructure});
  }
  AppendIdentityAndClock(areas, sensor);
  AppendSeparator(areas);
  AppendSeparator(areas);
  AppendSampleSettings(areas);
  AppendCalibration(areas);
  AppendSeparator(areas);
  return areas;
}

}  // namespace qelora::simulator
