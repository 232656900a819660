#pragma once

#include "activex/common/readout.h"

namespace qelora::activex {

/// A read-out that the user can click, for instance to copy its value.
class CNumpanelCtrl : public Readout {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{CB3923C2-B6F4-4971-A06F-1E771D4D00F9}")

 public:
  using Readout::Readout;

 signals:
  /// The left button was pressed and released on the panel.
  void Click();

 protected:
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
};

}  // namespace qelora::activex
