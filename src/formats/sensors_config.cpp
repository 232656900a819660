#include "formats/sensors_config.h"

#include <QFileInfo>
#include <cmath>
#include <optional>
#include <pugixml.hpp>
#include <sstream>

#include "formats/exact_text.h"
#include "platform/files.h"

namespace qelora::formats {
namespace {

std::optional<SensorRecord> ParseSensor(pugi::xml_node element) {
  bool is_whole = true;
  const auto real = [&](const char* name) {
    bool ok = false;
    const float value = QByteArray(element.child_value(name)).trimmed().toFloat(&ok);
    is_whole &= ok && std::isfinite(value);
    return value;
  };
  bool has_supply = false;
  const SensorRecord sensor{.name = QString::fromUtf8(element.attribute("name").value()),
                            .unit = QString::fromUtf8(element.attribute("unit").value()),
                            .sense = real("Sense"),
                            .amplify = real("Amplify"),
                            .preamplifier = QByteArray(element.child_value("Preamplifier")).toInt(&has_supply),
                            .reference = real("Reference"),
                            .shift = real("Shift"),
                            .afch = QString::fromUtf8(element.child_value("AFCH"))};
  return is_whole && has_supply ? std::optional(sensor) : std::nullopt;
}

void AppendSensor(pugi::xml_node root, const SensorRecord& sensor) {
  pugi::xml_node element = root.append_child("Sensor");
  element.append_attribute("name") = sensor.name.toUtf8().constData();
  element.append_attribute("unit") = sensor.unit.toUtf8().constData();
  const std::pair<const char*, QByteArray> children[] = {{"Sense", ExactText(sensor.sense)},
                                                         {"Amplify", ExactText(sensor.amplify)},
                                                         {"Preamplifier", QByteArray::number(sensor.preamplifier)},
                                                         {"Reference", ExactText(sensor.reference)},
                                                         {"Shift", ExactText(sensor.shift)},
                                                         {"AFCH", sensor.afch.toUtf8()}};
  for (const auto& [name, text] : children) element.append_child(name).text().set(text.constData());
}

}  // namespace

SensorDatabase ReadSensors(const QString& path) {
  const std::optional<QByteArray> bytes = platform::ReadWholeFile(path);
  pugi::xml_document document;
  if (!bytes || !document.load_buffer(bytes->constData(), bytes->size())) return {{}, QFileInfo::exists(path)};

  SensorDatabase database;
  for (const pugi::xml_node element : document.document_element()) {
    if (const auto sensor = ParseSensor(element)) {
      database.sensors.push_back(*sensor);
    } else {
      database.is_damaged = true;
    }
  }
  return database;
}

bool WriteSensors(const QString& path, std::span<const SensorRecord> sensors) {
  if (ReadSensors(path).is_damaged && !platform::KeepBackup(path)) return false;
  pugi::xml_document document;
  const pugi::xml_node root = document.append_child("Sensors");
  for (const SensorRecord& sensor : sensors) AppendSensor(root, sensor);
  std::ostringstream text;
  document.save(text, "\t", pugi::format_default, pugi::encoding_utf8);
  return platform::ReplaceFile(path, QByteArray::fromStdString(text.str()));
}

}  // namespace qelora::formats
