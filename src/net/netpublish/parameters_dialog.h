#pragma once

#include <QDialog>

#include "activex/common/list_ctrl_ex.h"
#include "net/netpublish/settings.h"
#include "server/dataport/dataport.h"

namespace qelora::netpublish {

/// Lets the user tick the channels that are sent.
class CParam : public QDialog {
 public:
  CParam(const dataport::CDataportCtrl& port, const Selection& selection, QWidget* parent);

  /// Indexes without a row stay as they were.
  Selection Chosen() const;

 private:
  const Selection selection_;
  activex::CListCtrlEx* const list_;
};

}  // namespace qelora::netpublish
