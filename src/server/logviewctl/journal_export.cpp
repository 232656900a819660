#include "server/logviewctl/journal_export.h"

#include <QLocale>
#include <QSysInfo>
#include <pugixml.hpp>
#include <sstream>

#include "platform/machine.h"
#include "platform/text.h"

namespace qelora::logviewctl {
namespace {

using platform::EventType;

const char* TypeName(EventType type) {
  switch (type) {
    case EventType::kSuccess:
      return "Успешное выполнение операции";
    case EventType::kError:
      return "Сообщение об ошибке";
    case EventType::kWarning:
      return "Предупреждение";
    case EventType::kInformation:
      return "Информационной сообщение";
    case EventType::kAuditSuccess:
      return "Успешная авторизация";
    case EventType::kAuditFailure:
      return "Сбой авторизации";
  }
  return "";
}

/// The customary number of the processor family; 0 for those that have none.
unsigned ProcessorType() {
  const QString architecture = QSysInfo::currentCpuArchitecture();
  if (architecture == "x86_64") return 8664;
  return architecture == "i386" ? 586 : 0;
}

/// XML cannot carry most control characters, and one of them would make the whole file unreadable.
void SetText(pugi::xml_node element, const char* name, QString text) {
  for (QChar& character : text) {
    if (character < u' ' && !QStringView(u"\t\n\r").contains(character)) character = u'?';
  }
  element.append_attribute(name) = text.toUtf8().constData();
}

void AddRecord(pugi::xml_node report, int number, const platform::EventRecord& record) {
  pugi::xml_node element = report.append_child("Record");
  element.append_attribute("Number") = number;
  SetText(element, "Date", record.time.toLocalTime().toString("dd.MM.yyyy HH:mm:ss") + '\t');
  element.append_attribute("EventType") = static_cast<unsigned>(record.type);
  SetText(element, "EventTypeName", TypeName(record.type));
  element.append_attribute("EventCategory") = unsigned{record.category};
  SetText(element, "EventCategoryeName", {});
  element.append_attribute("EventID") = record.id;

  const QString text = platform::FromAnsi(platform::ToAnsi(record.text));
  const QLatin1String separator(kProgramSeparator);
  const qsizetype split = text.indexOf(separator);
  SetText(element, "EventSource", split < 0 ? QString() : text.left(split));
  SetText(element, "EventMessage", split < 0 ? text : text.mid(split + separator.size()));
}

}  // namespace

QByteArray ExportJournal(std::span<const platform::EventRecord> records) {
  pugi::xml_document document;
  pugi::xml_node declaration = document.append_child(pugi::node_declaration);
  SetText(declaration, "version", "1.0");
  SetText(declaration, "encoding", "UTF-8");

  pugi::xml_node report = document.append_child("EventReport");
  int count = 0;
  for (const platform::EventRecord& record : records) AddRecord(report, ++count, record);
  report.append_attribute("EventQuantity") = count;
  SetText(report, "ReportDate", QLocale::c().toString(QDateTime::currentDateTime(), u"dddd, MMMM dd, yyyy, HH:mm:ss"));
  SetText(report, "ComputerName", platform::ComputerName());
  SetText(report, "UserName", platform::UserName());
  SetText(report, "OS", platform::OperatingSystem());
  report.append_attribute("ProcessorType") = ProcessorType();

  std::ostringstream text;
  document.save(text);
  return QByteArray::fromStdString(text.str());
}

}  // namespace qelora::logviewctl
