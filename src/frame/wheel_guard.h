#pragma once

#include <QObject>
#include <QPointer>
#include <QWidget>

namespace qelora::frame {

/// An event filter for the whole application: a drop-down list or a number box takes the wheel only after a click on
/// it. Else a page that scrolls under the pointer would change the settings that it passes.
class WheelGuard : public QObject {
 public:
  using QObject::QObject;

  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  QPointer<QWidget> clicked_;
};

}  // namespace qelora::frame
