#include "gateways/opcgate/main_dialog.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCloseEvent>
#include <QGroupBox>
#include <QMessageBox>
#include <QScopeGuard>
#include <QStatusBar>

#include "frame/completing_dialog.h"
#include "frame/controls.h"
#include "gateways/opcgate/add_node_dialog.h"
#include "gateways/opcgate/add_tag_dialog.h"
#include "gateways/opcgate/configuration.h"
#include "platform/files.h"
#include "platform/registry.h"
#include "platform/save_failure.h"

namespace qelora::opcgate {
namespace {

constexpr char kAlwaysLoadLast[] = "opcAlwaysLoadLast";
constexpr char kLastConfiguration[] = "opcLastCfg";
constexpr char kIdleStatus[] = "Status:";
constexpr QSize kSmallestWindow(766, 464);
constexpr int kOverviewWidth = 270;
constexpr std::chrono::seconds kPortsPeriod{1};
/// The name that a row's item has in the model, while its text is being edited.
constexpr int kNameRole = Qt::UserRole;

platform::RegistryKey Registry() {
  return platform::RegistryKey(platform::Hive::kLocalMachine);
}

bool AlwaysLoadsLast() {
  return Registry().Read(kAlwaysLoadLast).value_or(QString()).toInt() != 0;
}

/// A value that is no address or port gives no server, rather than one in an unexpected place.
TagModel ModelAtStoredAddress() {
  bool is_port = false;
  const std::uint16_t port = Registry().ReadOrStore("opcPort", "4840").toUShort(&is_port);
  const QHostAddress address(Registry().ReadOrStore("opcAddress", "127.0.0.1"));
  return {is_port ? address : QHostAddress(), port};
}

QString PathOf(const QTreeWidgetItem* row) {
  return row->parent() ? ua::JoinPath(PathOf(row->parent()), row->data(0, kNameRole).toString()) : QString();
}

QGroupBox* NewGroup(const QString& title, QWidget* content) {
  auto* group = new QGroupBox(title);
  (new QVBoxLayout(group))->addWidget(content);
  return group;
}

QString AskConfigurationPath(QWidget* parent, QFileDialog::AcceptMode mode, const QString& present) {
  frame::CompletingDialog dialog(parent, {}, present, "Qel.OPC configuration (*.qxoc)");
  dialog.setAcceptMode(mode);
  dialog.setFileMode(mode == QFileDialog::AcceptOpen ? QFileDialog::ExistingFile : QFileDialog::AnyFile);
  dialog.setDefaultSuffix("qxoc");
  return dialog.exec() == QDialog::Accepted ? dialog.selectedFiles().value(0) : QString();
}

[[nodiscard]] auto WaitCursor() {
  QApplication::setOverrideCursor(Qt::WaitCursor);
  return qScopeGuard(QApplication::restoreOverrideCursor);
}

void ListWithoutPort(const tagTree& item, QStringList& paths) {
  if (item.AwaitsPort()) paths << item.path;
  for (const tagTree& child : item.children) {
    if (!child.tag) ListWithoutPort(child, paths);
  }
}

}  // namespace

COpcgateDlg::COpcgateDlg()
    : QDialog(nullptr, Qt::Window),
      model_(ModelAtStoredAddress()),
      tree_(frame::Named(new QTreeWidget, "tree")),
      monitor_(frame::Named(new Monitor(model_, icons_), "monitor")),
      progress_(new QProgressBar),
      status_(new QLabel(kIdleStatus)) {
  setWindowTitle(kServerName);
  setMinimumSize(kSmallestWindow);

  QGroupBox* overview = NewGroup(" Server overview ", tree_);
  overview->setFixedWidth(kOverviewWidth);
  auto* groups = new QHBoxLayout;
  groups->addWidget(overview);
  groups->addWidget(NewGroup(" Server monitor ", monitor_));
  auto* status_bar = new QStatusBar;
  status_bar->addWidget(status_, 1);
  status_bar->addPermanentWidget(progress_);
  progress_->hide();
  auto* layout = new QVBoxLayout(this);
  layout->setMenuBar(NewMenuBar());
  layout->addLayout(groups, 1);
  layout->addWidget(status_bar);
  SetUpTree();
  ports_timer_.callOnTimeout(this, &COpcgateDlg::ShowPorts);
  ports_timer_.start(kPortsPeriod);

  // Once the window is there, since a node that fails shows a box.
  const QString last = Registry().Read(kLastConfiguration).value_or(QString());
  if (AlwaysLoadsLast() && !last.isEmpty()) QTimer::singleShot(0, this, [this, last] { Load(last); });
}

void COpcgateDlg::reject() {
  if (MayClose()) QDialog::reject();
}

bool COpcgateDlg::event(QEvent* event) {
  if (event->type() != QEvent::StatusTip) return QDialog::event(event);
  const QString tip = static_cast<QStatusTipEvent*>(event)->tip();
  status_->setText(tip.isEmpty() ? kIdleStatus : tip);
  return true;
}

void COpcgateDlg::closeEvent(QCloseEvent* event) {
  // After a signal nobody is there to be asked.
  event->setAccepted(!event->spontaneous() || MayClose());
  if (event->isAccepted()) QDialog::reject();
}

QMenuBar* COpcgateDlg::NewMenuBar() {
  auto* bar = new QMenuBar;
  QMenu* file = bar->addMenu("File");
  open_ = frame::Named(file->addAction("Open configuration", QKeySequence::Open, this, &COpcgateDlg::OpenConfiguration),
                       "open");
  open_->setStatusTip("Load configuration from file");
  save_ = frame::Named(file->addAction("Save configuration", this, &COpcgateDlg::Save), "save");
  save_->setStatusTip("Save configuration to file");
  save_->setEnabled(false);

  QAction* always = frame::Named(file->addAction("Always load last configuration"), "always");
  always->setCheckable(true);
  always->setChecked(AlwaysLoadsLast());
  connect(always, &QAction::toggled, [](bool is_on) { Registry().Write(kAlwaysLoadLast, is_on ? "1" : "0"); });

  file->addSeparator();
  frame::Named(file->addAction("Exit", this, &COpcgateDlg::reject), "exit")->setStatusTip("Exit program");
  return bar;
}

void COpcgateDlg::SetUpTree() {
  tree_->setHeaderHidden(true);
  tree_->setUniformRowHeights(true);
  tree_->setEditTriggers(QTreeWidget::SelectedClicked | QTreeWidget::EditKeyPressed);
  tree_->setContextMenuPolicy(Qt::CustomContextMenu);
  auto* root = new QTreeWidgetItem(tree_, {kServerName});
  root->setIcon(0, icons_.Of(model_.root()));
  connect(tree_, &QTreeWidget::customContextMenuRequested, this, &COpcgateDlg::ShowContextMenu);
  connect(tree_, &QTreeWidget::itemChanged, this, &COpcgateDlg::Rename);
  connect(tree_, &QTreeWidget::currentItemChanged, monitor_, [this] { monitor_->Show(SelectedPath()); });
  tree_->setCurrentItem(root);
}

void COpcgateDlg::ShowContextMenu(const QPoint& position) {
  QTreeWidgetItem* row = tree_->itemAt(position);
  if (!row) return;
  tree_->setCurrentItem(row);
  const bool is_tag = model_.Find(SelectedPath())->tag.has_value();
  auto* menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  menu->addAction("Add node", this, &COpcgateDlg::AddNode)->setEnabled(!is_tag);
  menu->addAction("Add tag(s)", this, &COpcgateDlg::AddTags)->setEnabled(!is_tag);
  menu->addAction("Delete item", this, &COpcgateDlg::DeleteItem)->setEnabled(row->parent() != nullptr);
  menu->popup(tree_->viewport()->mapToGlobal(position));
}

void COpcgateDlg::AddNode() {
  CAddNodeDlg dialog(this);
  if (dialog.exec() != Accepted) return;
  const NodeSettings settings = dialog.Settings();
  const Result result = model_.AddNode(SelectedPath(), dialog.Name(), settings);
  if (result == Result::kFailed) return ShowError(ErrorText(result) + WhyNotConnected(settings));
  if (result != Result::kDone) return ShowErrors({result});
  AddRow(tree_->currentItem(), model_.Find(SelectedPath())->children.back());
  NoteChange();
}

void COpcgateDlg::AddTags() {
  const tagTree& node = *model_.Find(SelectedPath());
  CAddTagDlg dialog(this, node.node.protocol != Protocol::kNone);
  if (dialog.exec() != Accepted) return;

  const std::vector<CAddTagDlg::NewTag> tags = dialog.Tags();
  std::set<Result> results;
  progress_->setVisible(tags.size() > 1);
  for (std::size_t i = 0; i < tags.size(); ++i) {
    progress_->setValue(static_cast<int>(100 * i / tags.size()));
    const Result result = model_.AddTag(node.path, tags[i].name, tags[i].settings);
    if (result == Result::kDone) AddRow(tree_->currentItem(), node.children.back());
    results.insert(result);
  }
  progress_->hide();
  if (results.erase(Result::kDone) != 0) NoteChange();
  ShowErrors(results);
}

void COpcgateDlg::DeleteItem() {
  if (!model_.DeleteItem(SelectedPath())) return;
  const std::unique_ptr<QTreeWidgetItem> row(tree_->currentItem());
  tree_->setCurrentItem(row->parent());
  NoteChange();
}

void COpcgateDlg::Rename(QTreeWidgetItem* row) {
  const QString old_name = row->data(0, kNameRole).toString();
  if (!row->parent() || row->text(0) == old_name) return;
  const Result result = model_.Rename(PathOf(row), row->text(0));
  if (result == Result::kDone) {
    row->setData(0, kNameRole, row->text(0));
    NoteChange();
  } else {
    row->setText(0, old_name);
    // Not from within the editor's own closing.
    QTimer::singleShot(0, this, [this, result] { ShowErrors({result}); });
  }
}

void COpcgateDlg::AddRow(QTreeWidgetItem* parent, const tagTree& item) {
  auto* row = new QTreeWidgetItem({item.Name()});
  row->setData(0, kNameRole, item.Name());
  row->setIcon(0, icons_.Of(item));
  row->setFlags(row->flags() | Qt::ItemIsEditable);
  for (const tagTree& child : item.children) AddRow(row, child);
  parent->addChild(row);
}

void COpcgateDlg::ShowPorts() {
  QStringList without_port;
  ListWithoutPort(model_.root(), without_port);
  if (std::exchange(without_port_, without_port) == without_port) return;
  for (QTreeWidgetItemIterator row(tree_); *row; ++row) {
    const tagTree* item = model_.Find(PathOf(*row));
    const QString fault = item && item->AwaitsPort() ? WhyNotConnected(item->node) : QString();
    // Any change of a row takes back what is being typed there.
    if ((*row)->toolTip(0) == fault) continue;
    (*row)->setToolTip(0, fault);
    (*row)->setIcon(0, icons_.Of(*item));
  }
}

QString COpcgateDlg::SelectedPath() const {
  return tree_->currentItem() ? PathOf(tree_->currentItem()) : QString();
}

void COpcgateDlg::NoteChange() {
  is_modified_ = true;
  open_->setEnabled(false);
  save_->setEnabled(true);
  tree_->currentItem()->setExpanded(true);
  monitor_->Show(SelectedPath());
}

void COpcgateDlg::OpenConfiguration() {
  const QString path = AskConfigurationPath(this, QFileDialog::AcceptOpen, configuration_path_);
  if (!path.isEmpty() && Load(path)) configuration_path_ = path;
}

bool COpcgateDlg::Load(const QString& path) {
  const std::optional<QByteArray> file = platform::ReadWholeFile(path);
  if (!file) {
    ShowError("Не удалось прочитать файл " + path);
    return false;
  }
  std::set<Result> failures;
  {
    const auto cursor = WaitCursor();
    failures = ReadConfiguration(*file, model_);
    for (const tagTree& item : model_.root().children) AddRow(tree_->topLevelItem(0), item);
    if (!model_.root().children.empty()) NoteChange();
    ShowPorts();
  }
  ShowErrors(failures);
  return true;
}

bool COpcgateDlg::Save() {
  const QString path = AskConfigurationPath(this, QFileDialog::AcceptSave, configuration_path_);
  if (path.isEmpty()) return false;
  if (!platform::ReplaceFile(path, WriteConfiguration(model_))) {
    ShowError(platform::SaveFailure(path));
    return false;
  }
  Registry().Write(kLastConfiguration, path);
  configuration_path_ = path;
  is_modified_ = false;
  return true;
}

bool COpcgateDlg::MayClose() {
  if (!is_modified_) return true;
  QMessageBox box(QMessageBox::Question, kServerName, "Save changes?",
                  QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel, this);
  for (const auto& [button, text] :
       {std::pair(QMessageBox::Yes, "Yes"), {QMessageBox::No, "No"}, {QMessageBox::Cancel, "Cancel"}}) {
    frame::Named(box.button(button), text)->setText(text);
  }
  const int answer = box.exec();
  if (answer == QMessageBox::No && !configuration_path_.isEmpty())
    Registry().Write(kLastConfiguration, configuration_path_);
  return answer == QMessageBox::No || (answer == QMessageBox::Yes && Save());
}

void COpcgateDlg::ShowError(const QString& text) {
  QMessageBox::critical(this, kServerName, text);
}

void COpcgateDlg::ShowErrors(const std::set<Result>& failures) {
  for (const Result failure : failures) ShowError(ErrorText(failure));
}

}  // namespace qelora::opcgate
