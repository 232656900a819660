#include <QApplication>
#include <QBoxLayout>
#include <QGridLayout>
#include <QLabel>
#include <QMenuBar>
#include <QToolButton>

#include "activex/knobctl/knobctl_ctrl.h"
#include "frame/controls.h"
#include "frame/help_key.h"
#include "frame/message_box.h"
#include "generators/common/main_window.h"
#include "platform/folders.h"

namespace qelora::shaker {
namespace {

/// Full HD at 150 % leaves 650 points between title and task bar, and the indicators need nearly all of them.
constexpr QSize kWindowSize(1180, 640);
constexpr int kLeastWindowWidth = 1000;
constexpr QSize kButtonSize(80, 80);
constexpr QSize kRunButtonSize(78, 72);
constexpr int kSignSize = 32;
constexpr int kPanelWidth = 260;
constexpr int kJournalHeight = 136;

QIcon Picture(const QString& name) {
  return QIcon(":/shaker/" + name + ".svg");
}

QToolButton* NewPictureButton(const QString& picture, const QString& tool_tip, const QSize& size) {
  auto* button = frame::Named(new QToolButton, picture, tool_tip);
  button->setIcon(Picture(picture));
  button->setIconSize(QSize(1, 1) * (size.height() * 3 / 4));
  button->setFixedSize(size);
  // A stray blank must not start a shaker.
  button->setFocusPolicy(Qt::NoFocus);
  return button;
}

void ShowWindow(QWidget& window) {
  window.show();
  window.raise();
  window.activateWindow();
}

}  // namespace

void MainWindow::AddSetupStep(SetupStep step) {
  const auto open = [this, open = step.open] {
    if (IsRunning()) return AddJournalEntry({program_.wording.already_running});
    open();
  };
  QToolButton* button = NewPictureButton(step.picture, step.tool_tip, kButtonSize);
  connect(button, &QToolButton::clicked, this, open);
  if (!step.menu_text.isEmpty()) settings_menu_->addAction(step.menu_text, this, open);
  auto* sign = frame::Named(new QLabel, step.picture + "_sign");
  const int row = static_cast<int>(steps_.size());
  step_column_->addWidget(button, row, 0);
  step_column_->addWidget(sign, row, 1, Qt::AlignTop);
  steps_.push_back({std::move(step), sign});
}

void MainWindow::AddEditorStep(QDialog* editor, SetupStep step) {
  editors_.push_back({editor, step.has_edits});
  step.open = [editor, then = step.open] {
    const bool was_hidden = editor->isHidden();
    ShowWindow(*editor);
    if (then && was_hidden) then();
  };
  AddSetupStep(std::move(step));
}

void MainWindow::AddResultWindow(QDialog* window, const QString& picture, const QString& menu_text) {
  const auto open = [window] { ShowWindow(*window); };
  QToolButton* button = NewPictureButton(picture, menu_text, kButtonSize);
  connect(button, &QToolButton::clicked, this, open);
  result_column_->addWidget(button);
  if (menu_text.isEmpty()) return;
  auto* entry = new QAction(menu_text, this);
  connect(entry, &QAction::triggered, this, open);
  file_menu_->insertAction(exit_separator_, entry);
}

IndicatorGroup* MainWindow::AddIndicatorGroup(const QString& title) {
  auto* group = new IndicatorGroup(title);
  indicator_column_->addWidget(group);
  return group;
}

QAction* MainWindow::AddViewToggle(const QString& text, QWidget* group, bool is_on) {
  QAction* entry = view_menu_->addAction(text);
  entry->setCheckable(true);
  entry->setChecked(is_on);
  group->setVisible(is_on);
  connect(entry, &QAction::toggled, group, &QWidget::setVisible);
  return entry;
}

TransferFields MainWindow::AddTransferFields(const TransferFields::Style& style, const std::function<void()>& changed) {
  const TransferWatch defaults;
  IndicatorGroup* group = AddIndicatorGroup(style.title);
  const auto add_bound = [&](const QString& label, const QString& name, double value) {
    activex::CLampctlCtrl* field = group->AddField(label, name, style.format, static_cast<float>(value));
    connect(field, &activex::CLampctlCtrl::Modify, this, changed);
    return field;
  };
  const TransferFields fields{.group = group,
                              .max = add_bound("Максимальный коэффициент передачи", "transfer_max", defaults.max),
                              .value = group->AddIndicator(style.label, "transfer", style.format),
                              .min = add_bound("Минимальный коэффициент передачи", "transfer_min", defaults.min),
                              .toggle = AddViewToggle(style.menu_text, group, defaults.is_on)};
  connect(fields.toggle, &QAction::toggled, this, changed);
  return fields;
}

void MainWindow::BuildMenus() {
  const Wording& wording = program_.wording;
  file_menu_ = menuBar()->addMenu("Файл");
  file_menu_->addAction(wording.open_project, this, &MainWindow::AskAndOpenProject);
  save_action_ = file_menu_->addAction(wording.save_project, this, [this] {
    if (WriteProject(project_)) AddJournalEntry({"Проект сохранен"});
  });
  save_action_->setEnabled(false);
  file_menu_->addAction(wording.save_project_as, this, &MainWindow::AskAndSaveProject);
  file_menu_->addSeparator();
  exit_separator_ = file_menu_->addSeparator();
  file_menu_->addAction("Выход", this, &QWidget::close);

  view_menu_ = menuBar()->addMenu("Вид");
  settings_menu_ = menuBar()->addMenu("Настройки");

  QMenu* run = menuBar()->addMenu("Управление");
  run->addAction("Старт", this, &MainWindow::StartTest);
  run->addAction("Стоп", this, &MainWindow::StopTest);
  run->addAction("Пауза", this, [this] { pause_button_->click(); });

  QMenu* help = menuBar()->addMenu("Помощь");
  help->addAction(wording.about, QKeySequence(Qt::CTRL | Qt::Key_F1), this, &MainWindow::ShowAbout);
  help->addAction("Документация", this, [this] { frame::PressHelpKey(*this); });
}

void MainWindow::BuildLayout() {
  step_column_ = new QGridLayout;
  result_column_ = new QVBoxLayout;
  auto* left = new QVBoxLayout;
  left->addLayout(step_column_);
  left->addStretch();
  left->addLayout(result_column_);

  chart_ = NewChart();
  journal_.list()->setFixedHeight(kJournalHeight * logicalDpiY() / 96);
  auto* middle = new QVBoxLayout;
  middle->addWidget(chart_, 1);
  middle->addWidget(journal_.list());

  times_ = new IndicatorGroup({});
  current_time_ = new activex::CKnobctlCtrl;
  total_time_ = new activex::CKnobctlCtrl;
  times_->AddDisplay("Текущее время", "current_time", current_time_);
  times_->AddDisplay("Общее время", "total_time", total_time_);
  for (activex::CKnobctlCtrl* display : {current_time_, total_time_}) display->SetMinStringLength(8);
  ShowTimes(0, 0);

  start_button_ = NewPictureButton("start", "Начать испытания", kRunButtonSize);
  stop_button_ = NewPictureButton("stop", "Прекратить испытания", kRunButtonSize);
  pause_button_ = NewPictureButton("pause", "Пауза", kRunButtonSize);
  connect(start_button_, &QToolButton::clicked, this, &MainWindow::StartTest);
  connect(stop_button_, &QToolButton::clicked, this, &MainWindow::StopTest);
  connect(pause_button_, &QToolButton::clicked, this, [this] { TellLaw<ControlLaw>(&ControlLaw::TogglePause); });
  auto* run_buttons = new QHBoxLayout;
  for (QAbstractButton* button : {pause_button_, start_button_, stop_button_}) run_buttons->addWidget(button);

  auto* panel = new QWidget;
  panel->setFixedWidth(kPanelWidth * logicalDpiX() / 96);
  indicator_column_ = new QVBoxLayout;
  auto* right = new QVBoxLayout(panel);
  right->setContentsMargins({});
  right->setSpacing(3);
  right->addLayout(indicator_column_);
  right->addStretch();
  right->addWidget(times_);
  right->addLayout(run_buttons);

  setCentralWidget(new QWidget);
  auto* layout = new QHBoxLayout(centralWidget());
  layout->setContentsMargins(6, 4, 6, 6);
  layout->addLayout(left);
  layout->addLayout(middle, 1);
  layout->addWidget(panel);
  setMinimumWidth(kLeastWindowWidth);
  resize(kWindowSize);
}

void MainWindow::ShowSigns() {
  for (Step& step : steps_) {
    const bool is_ready = step.setup.is_ready();
    if (std::exchange(step.shown_ready, is_ready) == is_ready) continue;
    step.sign->setPixmap(Picture(is_ready ? "ready" : "missing").pixmap(kSignSize));
    step.sign->setToolTip(is_ready ? QString() : step.setup.refusal.text);
  }
}

void MainWindow::ShowRunButtons(bool is_paused) {
  start_button_->setIcon(Picture(IsRunning() ? "start2" : "start"));
  pause_button_->setIcon(Picture(is_paused ? "pause2" : "pause"));
}

void MainWindow::ShowAbout() {
  const QString version = QApplication::applicationName() + " версия " + platform::SuiteVersion() + ".0";
  QMessageBox* box =
      frame::NewMessageBox(QMessageBox::Information, this, version + "\nQelora\n" + program_.description);
  box->setWindowTitle(program_.wording.about);
  box->open();
}

}  // namespace qelora::shaker
