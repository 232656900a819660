#include <QApplication>
#include <QClipboard>
#include <QFileInfo>
#include <QMdiSubWindow>
#include <QMenuBar>
#include <QToolBar>

#include "frame/help_key.h"
#include "viewer/recbrowse/shell/document_files.h"
#include "viewer/recbrowse/shell/main_frame.h"

namespace qelora::recbrowse {
namespace {

constexpr const char* kSeparator = nullptr;

/// Maximised windows hide each other.
void ListWindows(QMdiArea& area, QMenu& menu) {
  int number = 1;
  for (QMdiSubWindow* window : area.subWindowList()) {
    const QString key = number < 10 ? "&" : "";  // The windows from the tenth on would share the first one's.
    QAction* entry = menu.addAction(key + QString("%1 ").arg(number++) + window->windowTitle().replace("&", "&&"));
    entry->setCheckable(true);
    entry->setChecked(window == area.currentSubWindow());
    QObject::connect(entry, &QAction::triggered, window, [&area, window] { area.setActiveSubWindow(window); });
  }
}

}  // namespace

void CMainFrame::AddCommands() {
  const auto add = [this](const char* name, const QString& text, auto work, const QList<QKeySequence>& keys = {}) {
    auto* action = new QAction(text, this);
    if (const QString icon = QString(":/tools/%1.svg").arg(name); QFile::exists(icon)) action->setIcon(QIcon(icon));
    action->setObjectName(name);
    action->setShortcuts(keys);
    connect(action, &QAction::triggered, this, work);
    return action;
  };
  const auto explain = [](QAction* action, const QString& status, const QString& tool_tip) {
    action->setStatusTip(status);
    action->setToolTip(tool_tip);
  };
  const auto open = [this] {
    if (const QString path = AskOpenPath(this); !path.isEmpty()) OpenDocument(path);
  };
  const auto close_document = [this] {
    if (CRecbrowseView* view = ActiveView(); MayDiscard(*view)) CloseDocument(*view->Document());
  };
  const auto exit = [this] {
    if (MayDiscardAll()) close();
  };
  add("new", "&Создать", [this] { NewDocument(); }, {Qt::CTRL | Qt::Key_N});
  add("open", "&Открыть...", open, {Qt::CTRL | Qt::Key_O});
  explain(add("import", "&Импортировать...", &CMainFrame::Import), "Импортировать из источника данных",
          "Импортировать");
  add("close", "&Закрыть", close_document);
  add("save", "&Сохранить", [this] { SaveDocumentFile(*ActiveView(), SaveName::kOwn); }, {Qt::CTRL | Qt::Key_S});
  add("save_as", "Сохранить &как...", [this] { SaveDocumentFile(*ActiveView(), SaveName::kAsked); });
  add("print", "Печать", &CMainFrame::Print);
  add("preview", "Предварительный просмотр", &CMainFrame::Preview);
  add("exit", "В&ыход", exit);
  add("copy", "&Копировать", [this] { QApplication::clipboard()->setImage(ActiveView()->Picture()); },
      {Qt::CTRL | Qt::Key_C, Qt::CTRL | Qt::Key_Insert});
  explain(add("refine", "&Уточнить", [this] { ActiveView()->Refine(); }), "Скачать с сервера уточненные данные сигнала",
          "Обновить с Сервера");
  explain(add("undo", "&Отменить уточнения", [this] { ActiveView()->UndoRefinements(); }),
          "Скачать с сервера данные сигнала с выбранными изначально параметрами", "Отменить все уточнения");
  add("new_window", "&Новое окно", [this] { AddView(ActiveView()->Document()); });
  add("cascade", "&Упорядочить окна каскадом", [this] { area_->cascadeSubWindows(); });
  add("tile", "У&порядочить окна плиткой", [this] { area_->tileSubWindows(); });
  add("arrange", "&Выровнять иконки всех окон", &CMainFrame::ArrangeIcons);
  add("help", "&Справка", [this] { frame::PressHelpKey(*this); });
  addActions({Command("new"), Command("open"), Command("save"), Command("copy")});

  file_menu_ = menuBar()->addMenu("&Файл");
  connect(file_menu_, &QMenu::aboutToShow, this, &CMainFrame::FillFileMenu);
  QMenu* edit = menuBar()->addMenu("&Редактировать");
  FillMenu(*edit, {"copy", kSeparator, "refine", "undo"});
  menuBar()->addMenu("&Вид")->addAction(AddToolBar()->toggleViewAction());
  QMenu* windows = menuBar()->addMenu("&Окно");
  connect(windows, &QMenu::aboutToShow, this, [this, windows] {
    windows->clear();
    FillMenu(*windows, {"new_window", "cascade", "tile", "arrange", kSeparator});
    ListWindows(*area_, *windows);
  });
  menuBar()->addAction(Command("help")->text(), Command("help"), &QAction::trigger);
  document_menus_ = {edit->menuAction(), windows->menuAction()};
}

QToolBar* CMainFrame::AddToolBar() {
  QToolBar* tools = addToolBar("&Панель инструментов");
  tools->setIconSize({20, 20});
  FillMenu(*tools,
           {"new", "open", "save", kSeparator, "copy", kSeparator, "undo", "refine", kSeparator, "print", "help"});
  return tools;
}

QAction* CMainFrame::Command(const char* name) const {
  return findChild<QAction*>(name, Qt::FindDirectChildrenOnly);
}

void CMainFrame::FillMenu(QWidget& menu, std::initializer_list<const char*> names) const {
  for (const char* name : names) {
    QAction* action = name ? Command(name) : new QAction(&menu);
    action->setSeparator(name == kSeparator);
    menu.addAction(action);
  }
}

void CMainFrame::FillFileMenu() {
  const bool has_document = ActiveView();
  file_menu_->clear();
  FillMenu(*file_menu_, {"new", "open", "import"});
  if (has_document) FillMenu(*file_menu_, {"close", "save", "save_as", kSeparator, "print", "preview"});
  file_menu_->addSeparator();
  const QStringList recent = has_document ? RecentFiles() : QStringList();
  if (recent.isEmpty()) file_menu_->addAction("Последние открытые файлы")->setEnabled(false);
  for (int number = 1; const QString& path : recent) {
    const QString text = QString("&%1 ").arg(number++) + QFileInfo(path).fileName().replace("&", "&&");
    file_menu_->addAction(text, this, [this, path] { OpenDocument(path); })->setStatusTip(path);
  }
  file_menu_->addSeparator();
  if (!has_document) FillMenu(*file_menu_, {"close"});
  FillMenu(*file_menu_, {"exit"});
}

void CMainFrame::UpdateCommands() {
  const CRecbrowseView* view = ActiveView();
  const ArchiveLink* link = view ? view->Document()->Archive() : nullptr;
  for (const char* name : {"close", "save", "save_as", "print", "preview", "copy", "new_window"}) {
    Command(name)->setEnabled(view);
  }
  Command("refine")->setEnabled(link);
  Command("undo")->setEnabled(link && link->IsRefined());
  for (QAction* menu : document_menus_) menu->setVisible(view);
}

}  // namespace qelora::recbrowse
