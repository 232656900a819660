#include "journal/faultbook/journal_page.h"

#include <pugixml.hpp>

#include "platform/files.h"

namespace qelora::faultbook {
namespace {

constexpr struct {
  const char* attribute;
  const char* label;
} kComputerAttributes[] = {
    {"ComputerName", "Имя компьютера"},
    {"UserName", "Имя пользователя"},
    {"OS", "Операционная система"},
    {"ProcessorType", "Тип процессора"},
};

QString Text(pugi::xml_node element, const char* attribute) {
  return QString::fromUtf8(element.attribute(attribute).value());
}

JournalEvent ReadEvent(pugi::xml_node record) {
  return {.type = static_cast<platform::EventType>(Text(record, "EventType").toInt()),
          .type_name = Text(record, "EventTypeName"),
          .date = Text(record, "Date"),
          .source = Text(record, "EventSource"),
          .message = Text(record, "EventMessage")};
}

}  // namespace

std::optional<JournalPage> ReadJournalPage(const QString& path, std::int64_t first, std::int64_t size) {
  std::optional<QByteArray> bytes = platform::ReadWholeFile(path);
  pugi::xml_document document;
  if (!bytes || !document.load_buffer_inplace(bytes->data(), bytes->size())) return std::nullopt;

  const pugi::xml_node root = document.last_child();
  JournalPage page;
  page.total = Text(root, "EventQuantity").toInt();
  for (const auto& [attribute, label] : kComputerAttributes) {
    if (const QString value = Text(root, attribute); !value.isEmpty()) page.computer.push_back({label, value});
  }
  std::int64_t number = page.total - std::distance(root.begin(), root.end());
  for (const pugi::xml_node record : root) {
    if (number >= first && number < first + size) page.events.push_back(ReadEvent(record));
    ++number;
  }
  return page;
}

}  // namespace qelora::faultbook
