#include "devices/devhub/views/main_tool_bar.h"

#include <QProgressBar>

#include "devices/devhub/views/pictures.h"
#include "frame/controls.h"

namespace qelora::devhub {

void CMainToolBar::AddButtons(const Commands& commands) {
  constexpr int kIconSide = 16;
  constexpr int kBusyWidth = 150;
  setIconSize({kIconSide, kIconSide});
  save_ = AddButton(commands.save, "save", "Сохранить");
  after_save_ = addSeparator();
  AddButton(commands.sensors, "database", "Редактировать базу датчиков");
  addSeparator();
  switch_view_ = AddButton(commands.switch_view, "details", "Подробно/кратко");
  switch_view_->setCheckable(true);
  addSeparator();
  AddButton(commands.properties, "properties", "Свойства");
  addSeparator();
  AddButton(commands.refresh, "refresh", "Обновить");
  addSeparator();
  AddButton(commands.help, "help", {});

  auto* gap = new QWidget;
  gap->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
  addWidget(gap);
  auto* indicator = new QProgressBar;
  indicator->setRange(0, 0);
  indicator->setFixedSize(kBusyWidth, kIconSide);
  busy_ = frame::Named(addWidget(indicator), "busy");
  ShowBusy(false);
}

QAction* CMainToolBar::AddButton(QAction* command, const QString& picture, const QString& tool_tip) {
  QAction* const button = addAction(Picture(picture), tool_tip, command, &QAction::trigger);
  widgetForAction(button)->setObjectName(command->objectName());
  return button;
}

void CMainToolBar::ShowSaveButton(bool shown) {
  save_->setVisible(shown);
  after_save_->setVisible(shown);
}

void CMainToolBar::ShowDetailed(bool detailed) {
  switch_view_->setChecked(detailed);
}

void CMainToolBar::ShowBusy(bool busy) {
  busy_->setVisible(busy);
}

}  // namespace qelora::devhub
