#include "frame/open_path.h"

#include <QDesktopServices>
#include <QUrl>

#include "frame/message_box.h"

namespace qelora::frame {

void OpenPath(QWidget* parent, const QString& path) {
  if (QDesktopServices::openUrl(QUrl::fromLocalFile(path))) return;
  NewMessageBox(QMessageBox::Warning, parent, "Нет программы, которая может открыть\n" + path)->open();
}

}  // namespace qelora::frame
