#include "gateways/opcgate/add_node_dialog.h"

#include <QHostAddress>

#include "activex/common/number_entry.h"
#include "gateways/opcgate/form.h"
#include "platform/serial/ports.h"

namespace qelora::opcgate {

using frame::Named;

CAddNodeDlg::CAddNodeDlg(QWidget* parent)
    : QDialog(parent),
      form_(new QFormLayout(this)),
      name_(Named(new QLineEdit, "name")),
      protocol_(Named(new QComboBox, "protocol")),
      port_(Named(new QComboBox, "port")),
      address_(Named(new activex::AddressBox, "address")),
      speed_(Named(new QComboBox, "speed")),
      slave_(NewNumberBox("slave", 1, UINT8_MAX)),
      simulate_(Named(new QCheckBox(" Simulate values"), "simulate")) {
  setWindowTitle("Add node");
  protocol_->addItems({ProtocolText(Protocol::kRtu), ProtocolText(Protocol::kTcp), "Empty node"});
  for (const platform::SerialPort& port : platform::ListSerialPorts()) port_->addItem(port.name);
  address_->SetAddress(QHostAddress(QHostAddress::LocalHost).toIPv4Address());
  speed_->setEditable(true);
  speed_->addItems({"9600", "19200", "38400", "57600", "115200"});
  activex::RestrictToNumber(speed_->lineEdit(), activex::Sign::kPositive);

  form_->addRow("Name:", name_);
  form_->addRow("Protocol:", protocol_);
  form_->addRow("Port:", port_);
  form_->addRow("IP:", address_);
  form_->addRow("Speed:", speed_);
  form_->addRow("Slave:", slave_);
  form_->addRow(simulate_);
  AddOkAndCancel(*this, *form_);
  connect(protocol_, &QComboBox::currentIndexChanged, this, &CAddNodeDlg::ShowRowsOfProtocol);
  ShowRowsOfProtocol();
}

NodeSettings CAddNodeDlg::Settings() const {
  return {ChosenProtocol(), port_->currentText(), static_cast<int>(frame::TypedNumber(*speed_->lineEdit()).value_or(0)),
          slave_->value(), simulate_->isChecked()};
}

void CAddNodeDlg::ShowRowsOfProtocol() {
  const Protocol protocol = ChosenProtocol();
  form_->setRowVisible(port_, protocol == Protocol::kRtu);
  form_->setRowVisible(speed_, protocol == Protocol::kRtu);
  form_->setRowVisible(address_, protocol == Protocol::kTcp);
  form_->setRowVisible(slave_, protocol != Protocol::kEmpty);
}

}  // namespace qelora::opcgate
