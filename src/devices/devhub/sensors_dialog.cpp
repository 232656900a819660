#include "devices/devhub/sensors_dialog.h"

#include <QBoxLayout>
#include <QKeyEvent>
#include <QPushButton>

#include "devices/devhub/dialog_parts.h"
#include "devices/devhub/views/pictures.h"
#include "frame/controls.h"
#include "frame/message_box.h"
#include "server/pathctl/suite_files.h"

namespace qelora::devhub {

CSensorsDlg::CSensorsDlg(QWidget* parent)
    : QDialog(parent, Qt::Dialog | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint),
      path_(pathctl::ConfigPath(formats::kSensorsConfigName)) {
  constexpr int kFirstHeight = 455;
  setWindowTitle("База датчиков");
  setWindowIcon(Picture("database"));
  auto* add = frame::Named(new QPushButton("+ Добавить"), "add");
  auto* remove = frame::Named(new QPushButton("x Удалить"), "remove");
  remove->setEnabled(false);
  auto* layout = new QVBoxLayout(this);
  layout->addWidget(list_);
  layout->addLayout(ButtonRow(*this, {add, remove}));

  connect(add, &QPushButton::clicked, this, [this] { list_->AddSensor({.name = "Безымянный"}); });
  connect(remove, &QPushButton::clicked, list_, &CListSensors::RemoveSelected);
  connect(list_, &QTreeWidget::itemSelectionChanged, this,
          [this, remove] { remove->setEnabled(!list_->selectedItems().isEmpty()); });
  for (const formats::SensorRecord& sensor : formats::ReadSensors(path_).sensors) list_->AddSensor(sensor);
  resize(list_->BaseWidth() + 2 * layout->contentsMargins().left(), kFirstHeight);
}

void CSensorsDlg::accept() {
  list_->CommitEdit();
  if (formats::WriteSensors(path_, list_->sensors())) return QDialog::accept();
  frame::NewMessageBox(QMessageBox::Critical, this, SaveFailureText(path_))->open();
}

void CSensorsDlg::keyPressEvent(QKeyEvent* event) {
  if (!IsEnter(*event)) return QDialog::keyPressEvent(event);
  if (auto* button = qobject_cast<QPushButton*>(focusWidget())) return button->click();
  // In a cell it only ends the edit.
  if (!list_->IsEditing()) accept();
}

}  // namespace qelora::devhub
