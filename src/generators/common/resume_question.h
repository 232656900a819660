#pragma once

#include <QMessageBox>
#include <QTimer>

namespace qelora::shaker {

/// Asks after an alarm whether the test goes on. Only a click on one of its buttons answers, and no sooner than the
/// user can have read it. It comes up while something else is being typed or clicked, and none of that is an answer.
class ResumeQuestion : public QMessageBox {
 public:
  explicit ResumeQuestion(QWidget* window);

 protected:
  bool event(QEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void closeEvent(QCloseEvent* event) override;

 private:
  void EnableButtons(bool enabled);

  QTimer reading_;
};

}  // namespace qelora::shaker
