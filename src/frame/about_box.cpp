#include "frame/about_box.h"

#include <QAction>
#include <QMessageBox>

namespace qelora::frame {

void AddAboutBox(QWidget& window, const QString& caption, const QString& text) {
  QAction* action = window.addAction(caption + "...", QKeySequence(Qt::CTRL | Qt::Key_F1), &window,
                                     [&window, caption, text] { QMessageBox::about(&window, caption, text); });
  action->setObjectName("about");
}

}  // namespace qelora::frame
