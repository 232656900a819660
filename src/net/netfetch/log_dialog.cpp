#include "net/netfetch/log_dialog.h"

#include <QVBoxLayout>

#include "frame/controls.h"

namespace qelora::netfetch {

CLogDlg::CLogDlg(QWidget* parent) : QDialog(parent), box_(frame::Named(new QPlainTextEdit, "log")) {
  setWindowTitle("Окно сообщений");
  box_->setReadOnly(true);
  box_->setLineWrapMode(QPlainTextEdit::NoWrap);
  (new QVBoxLayout(this))->addWidget(box_);
  resize(620, 300);
}

void CLogDlg::ShowLog(Address address, const QString& description, const QString& text) {
  shown_ = address;
  const QString subject = address != 0 ? ' ' + description + ' ' + Bracketed(address) : QString();
  setWindowTitle("Просмотр сообщений" + subject);
  show();
  raise();
  SetText(address, text);
}

void CLogDlg::SetText(Address address, const QString& text) {
  if (shown_ != address) return;
  box_->setPlainText(text);
  box_->moveCursor(QTextCursor::End);
}

}  // namespace qelora::netfetch
