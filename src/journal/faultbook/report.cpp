#include "journal/faultbook/report.h"

#include "platform/files.h"
#include "platform/text.h"
#include "server/pathctl/suite_files.h"

namespace qelora::faultbook {
namespace {

using platform::EventType;

QString Table(const QString& rows) {
  return "<TABLE BORDER=1 ALIGN=CENTER cellspacing=2 cellpadding=2 WIDTH=800><tbody>" + rows + "</tbody></TABLE><br>";
}

QString RowTable(const ReportRows& rows) {
  QString html;
  for (const ReportRow& row : rows) {
    QString value = row.value.toHtmlEscaped().replace('\n', "<br>");
    if (row.bold) value = "<strong>" + value + "</strong>";
    html += "<TR><TH ALIGN=LEFT>" + row.label.toHtmlEscaped() + "</TH><TD>" + value + "</TD></TR>";
  }
  return Table(html);
}

const char* RowOpening(EventType type) {
  switch (type) {
    case EventType::kSuccess:
      return "<TR style=\"color: #008000;\">";
    case EventType::kError:
      return "<TR style=\"color: #ff0000;\">";
    case EventType::kWarning:
      return "<TR style=\"color: #D2691E;\">";
    case EventType::kInformation:
      return "<TR style=\"color: #0000ff;\">";
    default:
      return "<TR>";
  }
}

QString EventTable(const std::vector<JournalEvent>& events) {
  QString html;
  for (const JournalEvent& event : events) {
    html += RowOpening(event.type);
    for (const QString& text : {event.type_name, event.date, event.source, event.message}) {
      html += "<TD ALIGN=LEFT>" + text.toHtmlEscaped() + "</TD>";
    }
    html += "</TR>";
  }
  return Table(html);
}

QString BusinessCard(const Contact& contact) {
  QStringList lines;
  for (std::size_t field = 0; field < contact.size(); ++field) {
    lines << QString(kContactLabels[field]) + ' ' + contact[field].toHtmlEscaped();
  }
  return "<p style=\"color: #808080\"><strong>" + lines.join("<br>") + "</strong></p>";
}

}  // namespace

Report BuildReport(const ReportData& data, const QString& problem, const Contact& contact) {
  QString html = "Добрый день уважаемые сотрудники QELORA!<br>";
  html += "Необходимо произвести диагностику возможной ошибки программного обеспечения QELORA!<br>";
  html += "<br>Компьютер со следующими техническими характеристиками:<br><br>" + RowTable(data.computer);
  html += "<br>Имеются следующие подключенные устройства QELORA:<br><br>" + RowTable(data.devices);
  html += "Имеются следующие записи QELORA в реестре Windows:<br><br>" + RowTable(data.settings);
  html += "Основные программы со следующими параметрами:<br><br>" + RowTable(data.files);
  html += "Cодержимое \"Журнала ошибок\", созданного автоматически, приведено ниже по тексту:<br><br>";
  html += EventTable(data.events);
  html += "<br>Пользователь дополнительно сообщает следующую информацию:<br>";
  html += "<i>" + problem.toHtmlEscaped().replace('\n', "<br>\n") + "</i><br>";
  html += "<HR>Информация о пользователе:<br>" + BusinessCard(contact);
  return {.subject = platform::ToAnsi(u"Информация о возможной ошибке ПО QELORA"), .body = platform::ToAnsi(html)};
}

std::optional<QString> WriteReportPreview(const Report& report) {
  // A browser believes the byte-order mark rather than the meta tag.
  const QString page =
      "<html><head><meta http-equiv=\"Content-Type\" content=\"text/html; charset=windows-1251\" /><body>" +
      platform::FromAnsi(report.body) + "</body></html>";
  const QString path = pathctl::ConfigPath("faultbook.html");
  if (!platform::WriteTextFile(path, page, platform::TextEncoding::kUtf8)) return std::nullopt;
  return path;
}

}  // namespace qelora::faultbook
