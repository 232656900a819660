#include "frame/result_file.h"

#include <QRegularExpression>
#include <memory>

#include "frame/completing_dialog.h"
#include "server/pathctl/pathctl.h"

namespace qelora::frame {
namespace {

std::unique_ptr<QFileDialog> NewDialog(QWidget* parent, const ResultDialog& options) {
  using pathctl::CPathctlCtrl;
  const QString folder = CPathctlCtrl::Pathctl(pathctl::kDirResult);
  auto dialog = std::make_unique<CompletingDialog>(parent, options.title, folder, options.filter);
  dialog->setAcceptMode(QFileDialog::AcceptSave);
  dialog->setDefaultSuffix(options.extension);
  QObject::connect(dialog.get(), &QFileDialog::filterSelected, [dialog = dialog.get()](const QString& filter) {
    if (const QStringList endings = OfferedEndings(filter); !endings.isEmpty()) dialog->setDefaultSuffix(endings[0]);
  });
  const QString numbered_extension = options.numbers_any_extension ? QString() : options.extension;
  QString name = CPathctlCtrl::GetNextFileInDir(folder, options.prefix, numbered_extension);
  const qsizetype shortest = options.prefix.size() + options.fewest_digits + numbered_extension.size();
  while (name.size() < shortest) name.insert(options.prefix.size(), '0');
  dialog->selectFile(name);
  return dialog;
}

}  // namespace

std::optional<QString> AskResultPath(QWidget* parent, const ResultDialog& options) {
  const std::unique_ptr<QFileDialog> dialog = NewDialog(parent, options);
  if (dialog->exec() != QDialog::Accepted) return std::nullopt;
  return dialog->selectedFiles().value(0);
}

void OpenResultDialog(QWidget* parent, const ResultDialog& options, const std::function<void(const QString&)>& save) {
  QFileDialog* dialog = NewDialog(parent, options).release();
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  QObject::connect(dialog, &QFileDialog::fileSelected, parent, save);
  dialog->open();
}

QString HeaderLines(const ResultHeader& header) {
  QStringList lines{header.title, header.channel, header.comment, header.details};
  lines.replaceInStrings(QRegularExpression("[\r\n]+"), " ");
  lines << DateLine(header.time) << TimeLine(header.time);
  return lines.join('\n') + '\n';
}

QString ColumnLine(QStringList captions) {
  static const QRegularExpression kSeparators("[\t\r\n]");
  return captions.replaceInStrings(kSeparators, " ").join('\t');
}

QString DateLine(const QDateTime& time) {
  const QDate date = time.date();
  return QString::asprintf("Дата:   %02d-%02d-%4d", date.day(), date.month(), date.year());
}

QString TimeLine(const QDateTime& time) {
  const QTime clock = time.time();
  return QString::asprintf("Время:  %2d:%02d:%02d", clock.hour(), clock.minute(), clock.second());
}

}  // namespace qelora::frame
