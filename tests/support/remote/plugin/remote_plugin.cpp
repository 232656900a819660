#include "support/remote/plugin/remote_plugin.h"

#include <QAbstractButton>
#include <QAbstractSpinBox>
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QContextMenuEvent>
#include <QFileDialog>
#include <QGroupBox>
#include <QJsonArray>
#include <QJsonDocument>
#include <QKeyEvent>
#include <QLineEdit>
#include <QLocalServer>
#include <QLocalSocket>
#include <QMenu>
#include <QMouseEvent>
#include <QProcess>
#include <QTabBar>
#include <QTableView>
#include <QThread>
#include <QTimer>
#include <QWheelEvent>
#include <QWindow>
#include <optional>

#include "platform/folders.h"

namespace qelora::test {
namespace {

using Answer = std::optional<QString>;

bool IsNamed(const QObject& object, const QString& name) {
  return object.objectName() == name || object.property("text").toString().remove('&') == name;
}

/// Whether the user's clicks reach it.
bool IsWithinReach(const QWidget& widget) {
  const QWidget* modal = QApplication::activeModalWidget();
  return widget.isEnabled() && widget.window()->isVisible() && (!modal || widget.window() == modal);
}

template <typename Widget, typename Condition>
Widget* FindWidget(Condition holds) {
  for (QWidget* widget : QApplication::allWidgets()) {
    auto* found = qobject_cast<Widget*>(widget);
    if (found && found->isVisible() && holds(*found)) return found;
  }
  return nullptr;
}

template <typename Widget>
Widget* FindControl(const QString& name) {
  return FindWidget<Widget>([&](const Widget& widget) { return IsNamed(widget, name) && IsWithinReach(widget); });
}

QAction* FindMenuEntry(const QString& name) {
  for (QWidget* widget : QApplication::allWidgets()) {
    const auto* menu = qobject_cast<QMenu*>(widget);
    // A tray icon's menu belongs to no window, and must have been opened.
    if (!menu || !(menu->parentWidget() ? IsWithinReach(*menu->parentWidget()) : menu->isVisible())) continue;
    for (QAction* entry : menu->actions()) {
      if (entry->isEnabled() && IsNamed(*entry, name)) return entry;
    }
  }
  return nullptr;
}

/// After the answer has gone out: the action may run a dialog, or end the program.
template <typename Object, typename Method>
Answer Later(Object* object, Method method) {
  if (!object) return std::nullopt;
  QTimer::singleShot(0, object, method);
  return QString();
}

void Click(QWidget& control, const QPointF& place) {
  for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
    QMouseEvent event(type, place, control.mapToGlobal(place), Qt::LeftButton,
                      type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton, {});
    QApplication::sendEvent(&control, &event);
  }
}

void PressKey(QWidget& control, Qt::Key key) {
  for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
    QKeyEvent event(type, key, {});
    QApplication::sendEvent(&control, &event);
  }
}

/// The tab bar that has it, and its place there.
std::pair<QTabBar*, int> FindTab(const QString& text) {
  int tab = -1;
  auto* bar = FindWidget<QTabBar>([&](const QTabBar& each) {
    for (tab = each.count() - 1; tab >= 0 && each.tabText(tab).remove('&') != text;) --tab;
    return tab >= 0 && IsWithinReach(each);
  });
  return {bar, tab};
}

Answer Press(const QString& name) {
  if (auto* group = FindControl<QGroupBox>(name)) return Later(group, [group] { PressKey(*group, Qt::Key_Space); });
  if (auto* button = FindControl<QAbstractButton>(name)) return Later(button, &QAbstractButton::click);
  if (QAction* entry = FindMenuEntry(name)) return Later(entry, &QAction::trigger);
  if (const auto [bar, tab] = FindTab(name); bar) {
    return Later(bar, [bar = bar, tab = tab] { bar->setCurrentIndex(tab); });
  }
  auto* control =
      FindWidget<QWidget>([&](const QWidget& each) { return each.objectName() == name && IsWithinReach(each); });
  return Later(control, [control] { Click(*control, control->rect().center()); });
}

Answer Type(const QString& name, const QString& text) {
  const auto* box = FindControl<QAbstractSpinBox>(name);
  auto* edit = box ? box->findChild<QLineEdit*>() : FindControl<QLineEdit>(name);
  if (!edit) return std::nullopt;
  edit->selectAll();
  edit->insert(text);
  return QString();
}

Answer Enter(const QString& name, const QString& text) {
  auto* field = FindControl<QWidget>(name);
  if (!field) return std::nullopt;
  QMouseEvent click(QEvent::MouseButtonDblClick, {}, field->mapToGlobal(QPointF()), Qt::LeftButton, Qt::LeftButton, {});
  QApplication::sendEvent(field, &click);
  auto* edit = FindWidget<QLineEdit>([&](const QLineEdit& each) { return each.window()->parent() == field; });
  if (!edit) return std::nullopt;
  edit->setText(text);
  PressKey(*edit, Qt::Key_Return);
  return QString();
}

/// As by its cross, after which a program may ask something.
Answer CloseWindowOf(const QString& name) {
  const auto* control = FindControl<QWidget>(name);
  QWindow* window = control ? control->window()->windowHandle() : nullptr;
  return Later(window, [window] {
    QCloseEvent by_user;
    QApplication::sendEvent(window, &by_user);
  });
}

Answer Choose(const QString& name, const QString& entry) {
  auto* list = FindControl<QComboBox>(name);
  const int index = list ? list->findText(entry) : -1;
  if (index < 0) return std::nullopt;
  list->setCurrentIndex(index);
  emit list->activated(index);
  return QString();
}

Answer ScrollOverBoxes() {
  const QWidget* dialog = QApplication::activeModalWidget();
  if (!dialog) return std::nullopt;
  int boxes = 0;
  for (QWidget* box : dialog->findChildren<QWidget*>()) {
    const bool takes_wheel =
        box->inherits("QComboBox") || box->inherits("QAbstractSpinBox") || box->inherits("QLineEdit");
    if (!takes_wheel || !box->isVisible() || !box->isEnabled()) continue;
    ++boxes;
    for (const bool has_focus : {false, true}) {
      if (has_focus) box->setFocus(Qt::TabFocusReason);
      const QPointF place = box->rect().center();
      QWheelEvent event(place, box->mapToGlobal(place), {}, {0, -QWheelEvent::DefaultDeltasPerStep}, {}, {},
                        Qt::NoScrollPhase, false);
      QApplication::sendEvent(box, &event);
    }
  }
  return boxes > 0 ? Answer(QString()) : std::nullopt;
}

Answer ChooseFile(const QString& path) {
  auto* dialog = FindWidget<QFileDialog>(IsWithinReach);
  return dialog && Type("fileNameEdit", path) ? Later<QDialog>(dialog, &QDialog::accept) : std::nullopt;
}

/// As a theme does it, to programs without colours of their own.
Answer TurnDesktopDark() {
  if (!QCoreApplication::testAttribute(Qt::AA_SetPalette)) QApplication::setPalette(Qt::black);
  return QApplication::palette().window().color().name();
}

/// Stands still as a program does that waits for a file or a lock.
Answer Hang(const QString& milliseconds) {
  return Later(qApp, [duration = milliseconds.toULong()] { QThread::msleep(duration); });
}

Answer RunAtClick(const QString& name, const QString& command) {
  const auto* button = FindControl<QAbstractButton>(name);
  if (!button) return std::nullopt;
  const auto run = [words = QProcess::splitCommand(command)] { QProcess::execute(words.first(), words.sliced(1)); };
  QObject::connect(button, &QAbstractButton::released, button, run, Qt::SingleShotConnection);
  return QString();
}

Answer PlaceOf(const QString& name) {
  const auto* control = FindControl<QWidget>(name);
  if (!control) return std::nullopt;
  const QPoint place = control->mapToGlobal(control->rect().center());
  return QString("%1 %2").arg(place.x()).arg(place.y());
}

Answer IsDown(const QString& name) {
  const auto* button = FindControl<QAbstractButton>(name);
  return button ? Answer(button->isDown() ? "down" : "") : std::nullopt;
}

Answer OpenContextMenu(const QString& row) {
  QModelIndex cell;
  const auto* view = FindWidget<QAbstractItemView>([&](const QAbstractItemView& each) {
    const QAbstractItemModel* model = each.model();
    if (!model || !IsWithinReach(each) || each.inherits("QHeaderView")) return false;
    for (int column = 0; !cell.isValid() && model->hasIndex(0, column); ++column) {
      cell = model->match(model->index(0, column), Qt::DisplayRole, row, 1, Qt::MatchExactly | Qt::MatchRecursive)
                 .value(0);
    }
    return cell.isValid();
  });
  if (!view) return std::nullopt;
  // An entry that was pressed from here has left its menu open.
  if (QWidget* menu = QApplication::activePopupWidget()) menu->close();
  const QPoint place = view->visualRect(cell).center();
  QApplication::postEvent(view->viewport(),
                          new QContextMenuEvent(QContextMenuEvent::Mouse, place, view->viewport()->mapToGlobal(place)));
  return QString();
}

Answer CopyTable(const QString& name) {
  const auto* table = FindControl<QAbstractScrollArea>(name);
  if (!table) return std::nullopt;
  const QPoint corner(1, 1);
  Click(*table->viewport(), corner);
  QContextMenuEvent request(QContextMenuEvent::Mouse, corner, table->viewport()->mapToGlobal(corner));
  QApplication::sendEvent(table->viewport(), &request);
  QWidget* menu = QApplication::activePopupWidget();
  if (!menu) return std::nullopt;
  for (QAction* entry : menu->actions()) {
    if (IsNamed(*entry, "Копировать")) entry->trigger();
  }
  menu->close();
  return QGuiApplication::clipboard()->text();
}

QString TableText(const QAbstractItemModel& model) {
  QString text;
  for (int row = 0; row < model.rowCount(); ++row) {
    QStringList cells;
    for (int column = 0; column < model.columnCount(); ++column) cells << model.index(row, column).data().toString();
    text += cells.join('\t') + '\n';
  }
  return text;
}

Answer Text(const QString& name) {
  const auto is_meant = [&](const QWidget& each) {
    return name.isEmpty() ? each.isWindow() && !each.parentWidget() : each.objectName() == name;
  };
  const auto* widget = FindWidget<QWidget>(is_meant);
  if (!widget) return std::nullopt;
  if (name.isEmpty()) return widget->windowTitle();
  if (const auto* table = qobject_cast<const QAbstractItemView*>(widget)) return TableText(*table->model());
  for (const char* property : {"Value", "Text", "text", "currentText", "plainText"}) {
    if (const QVariant value = widget->property(property); value.isValid()) return value.toString();
  }
  return widget->windowTitle();
}

Answer Obey(const QJsonArray& request) {
  const QString verb = request.at(0).toString();
  const QString name = request.at(1).toString();
  if (verb == "press") return Press(name);
  if (verb == "type") return Type(name, request.at(2).toString());
  if (verb == "enter") return Enter(name, request.at(2).toString());
  if (verb == "close") return CloseWindowOf(name);
  if (verb == "context") return OpenContextMenu(name);
  if (verb == "choose") return Choose(name, request.at(2).toString());
  if (verb == "scroll") return ScrollOverBoxes();
  if (verb == "file") return ChooseFile(name);
  if (verb == "copy") return CopyTable(name);
  if (verb == "dark") return TurnDesktopDark();
  if (verb == "hang") return Hang(name);
  if (verb == "at click") return RunAtClick(name, request.at(2).toString());
  if (verb == "place") return PlaceOf(name);
  if (verb == "down") return IsDown(name);
  return Text(name);
}

void Serve(QLocalSocket& socket) {
  while (socket.canReadLine()) {
    const Answer answer = Obey(QJsonDocument::fromJson(socket.readLine()).array());
    socket.write(QJsonDocument(answer ? QJsonArray{*answer} : QJsonArray()).toJson(QJsonDocument::Compact) + '\n');
    socket.flush();
  }
}

}  // namespace

QObject* RemotePlugin::create(const QString&, const QString&) {
  auto* server = new QLocalServer;
  connect(server, &QLocalServer::newConnection, server, [server] {
    QLocalSocket* socket = server->nextPendingConnection();
    connect(socket, &QLocalSocket::readyRead, socket, [socket] { Serve(*socket); });
  });
  const QString path = platform::RuntimePath("remote-" + QString::number(QCoreApplication::applicationPid()));
  QTimer::singleShot(0, server, [server, path] {
    QLocalServer::removeServer(path);  // A killed program of the same number may have left it.
    server->listen(path);
  });
  return server;
}

}  // namespace qelora::test
