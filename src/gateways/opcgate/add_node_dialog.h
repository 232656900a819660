#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QFormLayout>
#include <QSpinBox>

#include "activex/common/address_box.h"
#include "gateways/opcgate/items.h"

namespace qelora::opcgate {

class CAddNodeDlg : public QDialog {
 public:
  explicit CAddNodeDlg(QWidget* parent);

  QString Name() const { return name_->text(); }
  NodeSettings Settings() const;

 private:
  Protocol ChosenProtocol() const { return Protocol{protocol_->currentIndex() + 1}; }
  void ShowRowsOfProtocol();

  QFormLayout* form_;
  QLineEdit* name_;
  QComboBox* protocol_;
  QComboBox* port_;
  activex::AddressBox* address_;
  QComboBox* speed_;
  QSpinBox* slave_;
  QCheckBox* simulate_;
};

}  // namespace qelora::opcgate
