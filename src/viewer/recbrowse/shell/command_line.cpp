#include "viewer/recbrowse/shell/command_line.h"

#include <QPrinterInfo>

#include "viewer/recbrowse/shell/report_page.h"
#include "viewer/recbrowse/view/results_view.h"

namespace qelora::recbrowse {

CommandLine ParseCommandLine(const QStringList& arguments) {
  using Action = CommandLine::Action;
  const QStringList idle{"dde", "register", "regserver", "unregister", "unregserver", "embedding", "automation"};
  CommandLine command;
  bool names_printer = false;
  for (const QString& argument : arguments) {
    const QString word =
        argument.startsWith('/') || argument.startsWith('-') ? argument.sliced(1).toLower() : QString();
    if (idle.contains(word)) return {Action::kNothing};
    if (word == "p" || word == "pt") {
      command.action = Action::kPrint;
      names_printer = word == "pt";
    } else {
      command.files << argument;
    }
  }
  if (names_printer) command.printer = command.files.value(1);
  if (command.action == Action::kPrint) command.files.resize(1);
  return command;
}

QString PrintFile(const QString& path, const QString& printer_name) {
  constexpr QSize kViewSize(1200, 680);
  const QString file_stamp = FileStamp(path);
  std::optional<DocumentContents> contents = LoadDocument(path, [](int) {});
  if (!contents) return CannotOpenText(path, file_stamp);
  CRecbrowseView view(std::make_shared<CRecbrowseDoc>(path, std::move(*contents)));
  view.setAttribute(Qt::WA_DontShowOnScreen);
  view.resize(kViewSize);
  view.show();

  const bool to_file = printer_name.endsWith(".pdf", Qt::CaseInsensitive);
  const QPrinterInfo device =
      printer_name.isEmpty() ? QPrinterInfo::defaultPrinter() : QPrinterInfo::printerInfo(printer_name);
  if (!to_file && device.isNull()) return ("Принтер не найден " + printer_name).trimmed();
  QPrinter printer(device, QPrinter::HighResolution);
  if (to_file) printer.setOutputFileName(printer_name);
  SetUpPrinter(printer);
  return PrintReport(printer, view.Description(), view.Picture()) ? QString() : kCannotPrintText;
}

}  // namespace qelora::recbrowse
