#include "activex/common/popup_list.h"

#include <QActionGroup>
#include <QMenu>

namespace qelora::activex {

void ShowPopupList(QWidget& owner, const QPoint& screen_position, const PopupList& list) {
  if (list.items.isEmpty()) return;
  auto* menu = new QMenu(&owner);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  menu->setAttribute(Qt::WA_NoMouseReplay);  // A click on the owner closes the list and must not open it again.
  menu->setMinimumWidth(list.minimum_width);
  auto* group = new QActionGroup(menu);
  group->setExclusive(list.mark == PopupList::Mark::kRadio);
  for (int index = 0; index < list.items.size(); ++index) {
    QAction* action = menu->addAction(QString(list.items[index]).replace('&', "&&"));
    action->setActionGroup(group);
    const bool marked = list.is_marked(index);
    action->setCheckable(marked || group->isExclusive());  // Empty check boxes would promise a multiple choice.
    action->setChecked(marked);
    QObject::connect(action, &QAction::triggered, &owner, [choose = list.choose, index] { choose(index); });
  }
  menu->popup(screen_position);
}

}  // namespace qelora::activex
