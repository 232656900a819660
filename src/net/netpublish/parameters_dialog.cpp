#include "net/netpublish/parameters_dialog.h"

#include <QVBoxLayout>

#include "frame/controls.h"
#include "frame/dialog_buttons.h"

namespace qelora::netpublish {

CParam::CParam(const dataport::CDataportCtrl& port, const Selection& selection, QWidget* parent)
    : QDialog(parent),
      list_(frame::Named(new activex::TickList({{"", 30}, {"№", 36}, {"Канал", 150}, {"Источник", 230}}), "channels")) {
  setWindowTitle("Настройка передатчика сигналов");
  for (int channel = 0; channel < std::min(port.QuanChan(), net::kMostChannels); ++channel) {
    list_->AddRow(port.Commentary(channel), selection[channel] != 0, {port.GroupName(channel).replace(";", " -> ")});
  }

  auto* layout = new QVBoxLayout(this);
  layout->addWidget(list_);
  layout->addWidget(frame::NewDialogButtons(*this, "Сохранить", "Выход"));
  resize(500, 330);
}

Selection CParam::Chosen() const {
  Selection chosen{};
  for (int row = 0; row < list_->rowCount(); ++row) chosen[row] = list_->IsTicked(row);
  return chosen;
}

}  // namespace qelora::netpublish
