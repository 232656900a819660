#pragma once

#include <QDialog>

#include "activex/common/tick_list.h"
#include "net/netpublish/settings.h"
#include "server/dataport/dataport.h"

namespace qelora::netpublish {

/// Lets the user tick the channels that are sent, in the server's list as it was when the dialog opened.
class CParam : public QDialog {
 public:
  CParam(const dataport::CDataportCtrl& port, const Selection& selection, QWidget* parent);

  Selection Chosen() const;

 private:
  activex::TickList* const list_;
};

}  // namespace qelora::netpublish
