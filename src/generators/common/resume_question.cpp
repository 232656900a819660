#include "generators/common/resume_question.h"

#include <QCloseEvent>
#include <QPushButton>

namespace qelora::shaker {
namespace {

constexpr std::chrono::seconds kTimeToRead{1};

}  // namespace

ResumeQuestion::ResumeQuestion(QWidget* window)
    : QMessageBox(Warning, window->windowTitle(), "Виброиспытания приостановлены. Возобновить?", Yes | No, window) {
  setObjectName("resume_question");
  setAttribute(Qt::WA_DeleteOnClose);
  for (auto* button : findChildren<QPushButton*>()) {
    button->setText(button->text().remove('&'));  // Else Alt and its letter would press it.
    button->setFocusPolicy(Qt::NoFocus);
    button->setAutoDefault(false);
  }
  EnableButtons(false);
  reading_.setSingleShot(true);
  reading_.callOnTimeout(this, [this] { EnableButtons(true); });
  reading_.start(kTimeToRead);
}

/// Whoever closes a window that lies over it by a double click hits it with the second one.
bool ResumeQuestion::event(QEvent* event) {
  if (event->type() == QEvent::WindowActivate) {
    EnableButtons(false);
    reading_.start(kTimeToRead);
  }
  return QMessageBox::event(event);
}

void ResumeQuestion::keyPressEvent(QKeyEvent*) {}

/// The end of the desktop's session does close it.
void ResumeQuestion::closeEvent(QCloseEvent* event) {
  event->spontaneous() ? event->ignore() : QMessageBox::closeEvent(event);
}

void ResumeQuestion::EnableButtons(bool enabled) {
  for (QAbstractButton* button : buttons()) button->setEnabled(enabled);
}

}  // namespace qelora::shaker
