#include "frame/completing_dialog.h"

#include <QLineEdit>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <algorithm>

namespace qelora::frame {

QStringList OfferedEndings(const QString& filter) {
  static const QRegularExpression ending(R"(\*(\.\w+))");
  QStringList endings;
  for (auto found = ending.globalMatch(filter); found.hasNext();) endings << found.next().captured(1);
  return endings;
}

void CompletingDialog::accept() {
  if (is_accepting_) return;
  const QScopedValueRollback accepting(is_accepting_, true);
  const bool saves = acceptMode() == AcceptSave && !QFileInfo(selectedFiles().value(0)).isDir();
  auto* edit = findChild<QLineEdit*>("fileNameEdit");
  if (saves) edit->setText(complete_ ? complete_(edit->text()) : WithOfferedEnding(edit->text()));
  QFileDialog::accept();
}

void CompletingDialog::done(int result) {
  if (result == Accepted || !is_accepting_) QFileDialog::done(result);
}

QString CompletingDialog::WithOfferedEnding(const QString& name) const {
  const QStringList offered = OfferedEndings(nameFilters().join(' '));
  const bool is_whole = std::ranges::any_of(
      offered, [&name](const QString& ending) { return name.endsWith(ending, Qt::CaseInsensitive); });
  return is_whole || OfferedEndings(selectedNameFilter()).isEmpty() ? name : name + '.' + defaultSuffix();
}

}  // namespace qelora::frame
