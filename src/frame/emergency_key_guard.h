#pragma once

#include <QKeyEvent>
#include <QObject>

#include "platform/chord.h"

namespace qelora::frame {

/// An event filter for the whole application: keeps Ctrl+Space from its controls. The key stops a shaker from any
/// program, and alarms type it; to the control with the focus it would be a click.
class EmergencyKeyGuard : public QObject {
 public:
  using QObject::QObject;

  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  platform::Chord chord_;
  bool is_space_down_ = false;
  bool is_emergency_ = false;  ///< Of the last press of the space bar.
};

}  // namespace qelora::frame
