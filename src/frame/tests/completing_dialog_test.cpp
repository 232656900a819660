#include "frame/completing_dialog.h"

#include <QMessageBox>
#include <QPointer>

#include "support/home.h"
#include "support/input.h"
#include "support/wait.h"

namespace qelora::frame {
namespace {

/// As the shaker programs do while a test runs.
class NothingModal : public QObject {
  bool eventFilter(QObject* watched, QEvent* event) override {
    auto* dialog = event->type() == QEvent::Show ? qobject_cast<QDialog*>(watched) : nullptr;
    if (dialog) dialog->setWindowModality(Qt::NonModal);
    return false;
  }
};

TEST(CompletingDialog, TwoThatAskAtOnceOutliveTheirQuestionsInWhateverOrderTheyAreAnswered) {
  NothingModal filter;
  qApp->installEventFilter(&filter);
  QWidget window;
  const QString path = test::WriteFile(test::ScratchPath("report.dtu"), "earlier");
  const auto open = [&] {
    QPointer dialog = new CompletingDialog(&window, {}, {}, "*.dtu");
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setAcceptMode(QFileDialog::AcceptSave);
    dialog->setDefaultSuffix("dtu");
    dialog->open();
    dialog->selectFile(path);
    return dialog;
  };
  const QPointer first = open();
  const QPointer second = open();
  const auto question_of = [](QDialog& dialog) { return dialog.findChild<QMessageBox*>(); };
  QTimer::singleShot(0, first, [&] {
    QTimer::singleShot(0, second, [&] {
      question_of(*first)->reject();
      first->reject();
      test::RunEventsFor(std::chrono::milliseconds(10));
      EXPECT_TRUE(first) << "its question is still on the stack";
      question_of(*second)->reject();
    });
    static_cast<QDialog&>(*second).accept();
  });
  static_cast<QDialog&>(*first).accept();
  first->reject();
  second->reject();
  EXPECT_TRUE(test::WaitFor([&] { return !first && !second; }));
  EXPECT_EQ(test::ReadFile(path), "earlier");
}

}  // namespace
}  // namespace qelora::frame
