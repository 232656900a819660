#include "formats/devices_config.h"

#include <unistd.h>

#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <cerrno>
#include <cmath>
#include <optional>
#include <pugixml.hpp>
#include <sstream>

#include "formats/exact_text.h"
#include "platform/files.h"

namespace qelora::formats {
namespace {

constexpr qsizetype kShortestFileBytes = 100;
constexpr double kVersion = 1.2;
constexpr char kVersionText[] = "1.2";
constexpr char kNoCorrection[] = "0";

using List = std::vector<std::uint16_t>;

/// Calls `visit(element name, member)` for every setting, in the order of a new element.
template <typename Settings, typename Visitor>
void VisitSettings(Settings& settings, Visitor visit) {
  visit("typeADC", settings.typeADC);
  visit("Channel", settings.Channel);
  visit("ChannelDAC", settings.ChannelDAC);
  visit("HCPChannel", settings.HCPChannel);
  visit("ModaADC", settings.ModaADC);
  visit("Rate", settings.Rate);
  visit("RateDAC", settings.RateDAC);
  visit("sizeInterrupt", settings.sizeInterrupt);
  visit("sizeInterruptDAC", settings.sizeInterruptDAC);
  visit("KodAmplify", settings.KodAmplify);
  visit("PRUS", settings.PRUS);
  visit("Atten", settings.Atten);
  visit("EnaExtFreq", settings.EnaExtFreq);
  visit("EnaExtStart", settings.EnaExtStart);
  visit("ExtOporFreq", settings.ExtOporFreq);
  visit("ChannelDiff", settings.ChannelDiff);
  visit("DigitalInput", settings.DigitalInput);
  visit("DigitalOutput", settings.DigitalOutput);
  visit("DigitalOutEnable", settings.DigitalOutEnable);
  visit("EnaExtFreqDAC", settings.EnaExtFreqDAC);
  visit("EnaExtStartDAC", settings.EnaExtStartDAC);
  visit("ExtFreqDAC", settings.ExtFreqDAC);
  visit("MasterSync", settings.MasterSync);
}

// Reading.

std::optional<qint64> WholeNumber(const QByteArray& text) {
  bool ok = false;
  const qint64 value = text.trimmed().toLongLong(&ok);
  return ok ? std::optional(value) : std::nullopt;
}

template <std::integral Integer>
void Parse(const QByteArray& text, Integer& value) {
  value = static_cast<Integer>(WholeNumber(text).value_or(0));
}

void Parse(const QByteArray& text, double& value) {
  value = text.trimmed().toDouble();
  if (!std::isfinite(value)) value = 0;
}

void Parse(const QByteArray& text, List& list) {
  for (const QByteArray& item : text.split(',')) {
    const auto value = WholeNumber(item);
    if (!value) return list.clear();
    list.push_back(static_cast<std::uint16_t>(*value));
  }
}

int InputOf(pugi::xml_node element, int position) {
  return static_cast<int>(WholeNumber(element.attribute("id").value()).value_or(position));
}

ChannelConfig ParseChannel(pugi::xml_node element, int position) {
  ChannelConfig channel{.id = InputOf(element, position),
                        .name = QString::fromUtf8(element.attribute("name").value()),
                        .units = QString::fromUtf8(element.attribute("units").value()),
                        .enabled = element.attribute("enabled").as_bool(true)};
  Parse(element.child_value("Sense"), channel.Sense);
  Parse(element.child_value("Amplify"), channel.Amplify);
  Parse(element.child_value("Preamplifier"), channel.Preamplifier);
  Parse(element.child_value("Reference"), channel.Reference);
  Parse(element.child_value("Shift"), channel.Shift);
  if (const QString file = QString::fromUtf8(element.child_value("AFCH")).trimmed(); file != kNoCorrection) {
    channel.AFCH = file;
  }
  return channel;
}

/// The type and serial number of a `Device` element that has both.
std::optional<std::pair<int, int>> IdentityOf(pugi::xml_node element) {
  const auto type = WholeNumber(element.attribute("type").value());
  const auto serial = WholeNumber(element.attribute("serial").value());
  if (!type || !serial) return std::nullopt;
  return std::pair(static_cast<int>(*type), static_cast<int>(*serial));
}

DeviceConfig ParseDevice(pugi::xml_node element, int type, int serial) {
  DeviceConfig device;
  device.name = QString::fromUtf8(element.attribute("name").value());
  device.type = type;
  device.serial = serial;
  VisitSettings(device.settings, [&](const char* name, auto& value) { Parse(element.child_value(name), value); });
  for (const pugi::xml_node channel : element.child("Channels").children("Channel")) {
    device.channels.push_back(ParseChannel(channel, static_cast<int>(device.channels.size())));
  }
  return device;
}

// Writing.

template <std::integral Integer>
QByteArray ToText(Integer value) {
  return QByteArray::number(value);
}

template <std::floating_point Real>
QByteArray ToText(Real value) {
  return ExactText(value);
}

QByteArray ToText(const List& list) {
  QByteArrayList items;
  for (const std::uint16_t item : list) items.append(ToText(item));
  return items.join(',');
}

pugi::xml_node EnsureChild(pugi::xml_node parent, const char* name) {
  const pugi::xml_node child = parent.child(name);
  return child ? child : parent.append_child(name);
}

void SetAttribute(pugi::xml_node element, const char* name, const QByteArray& value) {
  pugi::xml_attribute attribute = element.attribute(name);
  (attribute ? attribute : element.append_attribute(name)) = value.constData();
}

void SetChildText(pugi::xml_node element, const char* name, const QByteArray& text) {
  EnsureChild(element, name).text().set(text.constData());
}

/// The one that counts for the reader. Entered by hand, it may lack its `id`.
pugi::xml_node FindChannelElement(pugi::xml_node list, int input) {
  int position = 0;
  for (const pugi::xml_node element : list.children("Channel")) {
    if (InputOf(element, position++) == input) return element;
  }
  return {};
}

void MergeChannel(pugi::xml_node list, const ChannelConfig& channel) {
  pugi::xml_node element = FindChannelElement(list, channel.id);
  if (element && !channel.enabled && !channel.has_edits) return SetAttribute(element, "enabled", "false");
  if (!element) element = list.append_child("Channel");
  SetAttribute(element, "id", ToText(channel.id));
  SetAttribute(element, "name", channel.name.toUtf8());
  SetAttribute(element, "units", channel.units.toUtf8());
  SetAttribute(element, "enabled", channel.enabled ? "true" : "false");
  SetChildText(element, "Sense", ToText(static_cast<float>(channel.Sense)));
  SetChildText(element, "Amplify", ToText(static_cast<float>(channel.Amplify)));
  SetChildText(element, "Preamplifier", ToText(channel.Preamplifier));
  SetChildText(element, "Reference", ToText(static_cast<float>(std::max(channel.Reference, 0.0))));
  SetChildText(element, "Shift", ToText(static_cast<float>(channel.Shift)));
  SetChildText(element, "AFCH", channel.AFCH.isEmpty() ? kNoCorrection : channel.AFCH.toUtf8());
}

pugi::xml_node EnsureDevice(pugi::xml_node root, const DeviceConfig& device) {
  for (const pugi::xml_node element : root.children("Device")) {
    if (IdentityOf(element) == std::pair(device.type, device.serial)) return element;
  }
  return root.append_child("Device");
}

void MergeDevice(pugi::xml_node root, const DeviceConfig& device) {
  const pugi::xml_node element = EnsureDevice(root, device);
  SetAttribute(element, "name", device.name.toUtf8());
  SetAttribute(element, "type", ToText(device.type));
  SetAttribute(element, "serial", ToText(device.serial));
  VisitSettings(device.settings,
                [&](const char* name, const auto& value) { SetChildText(element, name, ToText(value)); });

  const pugi::xml_node list = EnsureChild(element, "Channels");
  std::vector<ChannelConfig> channels = device.channels;
  std::ranges::stable_sort(channels, {}, &ChannelConfig::id);
  for (const ChannelConfig& channel : channels) MergeChannel(list, channel);
}

}  // namespace

const ChannelConfig* DeviceConfig::FindChannel(int input) const {
  const auto found = std::ranges::find(channels, input, &ChannelConfig::id);
  return found == channels.end() ? nullptr : &*found;
}

std::optional<std::vector<DeviceConfig>> LoadDevicesConfig(const QString& path) {
  // A share that fails has not lost the file.
  if (::access(QFile::encodeName(path).constData(), F_OK) != 0 && errno == ENOENT) return std::vector<DeviceConfig>();
  const std::optional<QByteArray> bytes = platform::ReadWholeFile(path);
  if (bytes && bytes->size() < kShortestFileBytes) return std::vector<DeviceConfig>();
  pugi::xml_document document;
  if (!bytes || !document.load_buffer(bytes->constData(), bytes->size())) return std::nullopt;

  std::vector<DeviceConfig> devices;
  for (const pugi::xml_node element : document.document_element().children("Device")) {
    if (const auto identity = IdentityOf(element)) {
      devices.push_back(ParseDevice(element, identity->first, identity->second));
    }
  }
  return devices;
}

std::vector<DeviceConfig> ReadDevicesConfig(const QString& path) {
  return LoadDevicesConfig(path).value_or(std::vector<DeviceConfig>());
}

const DeviceConfig* FindDevice(std::span<const DeviceConfig> devices, int type, int serial) {
  const auto found = std::ranges::find_if(
      devices, [&](const DeviceConfig& device) { return device.type == type && device.serial == serial; });
  return found == devices.end() ? nullptr : &*found;
}

bool MergeIntoDevicesConfig(const QString& path, std::span<const DeviceConfig> devices) {
  const std::optional<QByteArray> bytes = platform::ReadWholeFile(path);
  if (!bytes && QFileInfo::exists(path)) return false;  // It may hold the calibration of other modules.
  pugi::xml_document document;
  if (!bytes || !document.load_buffer(bytes->constData(), bytes->size()) ||
      QByteArray(document.document_element().attribute("version").value()).toDouble() < kVersion) {
    // A slip made while editing it by hand must not cost the calibration of every module.
    if (bytes && !bytes->isEmpty() && !platform::KeepBackup(path)) return false;
    document.reset();
    document.append_child("Config");
  }
  const pugi::xml_node root = document.document_element();
  SetAttribute(root, "version", kVersionText);
  for (const DeviceConfig& device : devices) MergeDevice(root, device);

  std::ostringstream text;
  document.save(text, "    ", pugi::format_default, pugi::encoding_utf8);
  return platform::ReplaceFile(path, QByteArray::fromStdString(text.str()));
}

}  // namespace qelora::formats
