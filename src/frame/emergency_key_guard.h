#pragma once

#include <QObject>

namespace qelora::frame {

/// An event filter for the whole application: keeps Ctrl+Space from its controls. The key stops a shaker from any
/// program, and alarms type it; to the control with the focus it would be a click.
class EmergencyKeyGuard : public QObject {
 public:
  using QObject::QObject;

  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  bool is_pressed_ = false;
};

}  // namespace qelora::frame
