#include "recording/writer/settings.h"

#include <algorithm>
#include <pugixml.hpp>
#include <sstream>

#include "platform/bytes.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "platform/saturated.h"

namespace qelora::writer {
namespace {

constexpr char kDuration[] = "Duration";
constexpr char kPreamble[] = "Preamble";
constexpr char kStartRecording[] = "StartRecording";
constexpr char kStartVoice[] = "StartVoice";
constexpr char kContinuously[] = "Continuously";
constexpr char kIgnoredChannels[] = "IgnoredChannels";
constexpr char kId[] = "id";

std::int64_t IntegerOf(const pugi::xml_node& node) {
  return platform::LeadingInteger(QString(node.child_value())).value_or(0);
}

}  // namespace

bool Settings::Ignores(const Channel& channel) const {
  return std::ranges::any_of(ignored_channels, [&](const IgnoredChannel& ignored) { return ignored.Means(channel); });
}

Settings LoadSettings(const QString& path) {
  const std::optional<QByteArray> bytes = platform::ReadWholeFile(path);
  pugi::xml_document document;
  if (!bytes || !document.load_buffer(bytes->constData(), bytes->size())) return {};
  const pugi::xml_node root = document.document_element();
  Settings settings{.duration = root.child_value(kDuration),
                    .preamble = root.child_value(kPreamble),
                    .start_recording = IntegerOf(root.child(kStartRecording)) == 1,
                    .start_voice = IntegerOf(root.child(kStartVoice)) == 1,
                    .continuous = IntegerOf(root.child(kContinuously)) != 0};
  for (const pugi::xml_node& node : root.child(kIgnoredChannels)) {
    const pugi::xml_attribute id = node.attribute(kId);
    settings.ignored_channels.push_back({node.child_value(), id ? std::optional(id.as_int()) : std::nullopt});
  }
  return settings;
}

bool SaveSettings(const QString& path, const Settings& settings) {
  pugi::xml_document document;
  pugi::xml_node declaration = document.append_child(pugi::node_declaration);
  declaration.append_attribute("version") = "1.0";
  declaration.append_attribute("encoding") = "UTF-8";
  pugi::xml_node root = document.append_child("Writer");
  root.append_child(kDuration).text() = WholeSecondsOf(settings.duration);
  root.append_child(kPreamble).text() = WholeSecondsOf(settings.preamble);
  root.append_child(kStartRecording).text() = int{settings.start_recording};
  root.append_child(kStartVoice).text() = int{settings.start_voice};
  root.append_child(kContinuously).text() = int{settings.continuous};
  pugi::xml_node list = root.append_child(kIgnoredChannels);
  for (const IgnoredChannel& ignored : settings.ignored_channels) {
    pugi::xml_node node = list.append_child("IgnoredChannel");
    node.text() = ignored.name.toUtf8().constData();
    if (ignored.id) node.append_attribute(kId) = *ignored.id;
  }
  std::ostringstream text;
  document.save(text);
  return platform::ReplaceFile(path, QByteArray::fromStdString(text.str()));
}

double SecondsOf(const QString& text) {
  return platform::ParseNumber(text).value_or(0);
}

std::int32_t WholeSecondsOf(const QString& text) {
  return platform::Saturated<std::int32_t>(SecondsOf(text));
}

QByteArray ToPanelBlock(const Settings& settings) {
  QByteArray names;
  for (const IgnoredChannel& ignored : settings.ignored_channels) {
    names.append(platform::BytesOf(ignored.name + QChar::Null));
  }
  const PanelHeader header{.header = {},
                           .continuous = settings.continuous,
                           .duration_s = WholeSecondsOf(settings.duration),
                           .preamble_s = WholeSecondsOf(settings.preamble),
                           .names_offset = names.isEmpty() ? 0 : std::int32_t{sizeof(PanelHeader)},
                           .names_bytes = static_cast<std::int32_t>(names.size())};
  return frame::ToBytes(header) + names;
}

std::optional<Settings> FromPanelBlock(const QByteArray& block, Settings settings) {
  const auto header = frame::FromBytes<PanelHeader>(block);
  settings.continuous = header.continuous != 0;
  settings.duration = QString::number(header.duration_s);
  settings.preamble = QString::number(header.preamble_s);
  if (header.names_offset <= 0) return settings;

  const qsizetype offset = header.names_offset;
  const qsizetype bytes = std::max(header.names_bytes, 0);
  if (offset < qsizetype{sizeof(PanelHeader)} || offset + bytes > block.size()) return std::nullopt;
  const auto names = platform::VectorFromBytes<QChar>(block.mid(offset, bytes));
  settings.ignored_channels.clear();
  for (const QString& name : QString(names.data(), std::ssize(names)).split(QChar::Null, Qt::SkipEmptyParts)) {
    settings.ignored_channels.push_back({name});
  }
  return settings;
}

}  // namespace qelora::writer
