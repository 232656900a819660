#include "recording/sigsweep/options_dialog.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QRadioButton>
#include <cmath>

#include "formats/folder_list.h"
#include "frame/controls.h"
#include "frame/dialog_buttons.h"
#include "platform/text.h"
#include "recording/sigsweep/folder_dialog.h"

namespace qelora::sigsweep {
namespace {

using frame::Named;

/// Adds a choice and below it, indented, the controls that are enabled only while it is chosen.
void AddChoice(QVBoxLayout& column, QRadioButton* choice, QBoxLayout::Direction direction,
               std::initializer_list<QWidget*> controls) {
  constexpr int kIndent = 22;
  auto* box = new QBoxLayout(direction);
  box->setContentsMargins(kIndent, 0, 0, 0);
  for (QWidget* control : controls) {
    box->addWidget(control);
    control->setEnabled(false);
    QObject::connect(choice, &QRadioButton::toggled, control, &QWidget::setEnabled);
  }
  column.addWidget(choice);
  column.addLayout(box);
}

}  // namespace

CScanProperty::CScanProperty(const ScanSettings& settings, QWidget* parent) : QDialog(parent), settings_(settings) {
  setWindowTitle("Опции");
  auto* column = new QVBoxLayout(this);
  column->addWidget(NewFoldersGroup());
  column->addWidget(NewSignalsGroup());
  column->addWidget(frame::NewDialogButtons(*this, "ОК", "Отмена"));
}

QGroupBox* CScanProperty::NewFoldersGroup() {
  scan_all_ = Named(new QRadioButton("Сканировать всё"), "scan_all");
  temporary_ = Named(new QCheckBox("Включая временные папки"), "temporary");
  system_ = Named(new QCheckBox("Включая системные папки"), "system");
  auto* scan_chosen = Named(new QRadioButton("Сканировать выбранную директорию"), "scan_chosen");
  folder_ = Named(new QLineEdit(ChosenFolder(settings_)), "folder");
  folder_->setMinimumWidth(45 * fontMetrics().averageCharWidth());
  auto* choose = Named(new QPushButton("..."), "choose");
  choose->setAutoDefault(false);
  choose->setFixedWidth(2 * fontMetrics().height());
  connect(choose, &QPushButton::clicked, this, &CScanProperty::ChooseFolder);

  auto* group = new QGroupBox("Параметры папок");
  auto* column = new QVBoxLayout(group);
  AddChoice(*column, scan_all_, QBoxLayout::TopToBottom, {temporary_, system_});
  AddChoice(*column, scan_chosen, QBoxLayout::LeftToRight, {folder_, choose});
  (settings_.scan_all ? scan_all_ : scan_chosen)->setChecked(true);
  temporary_->setChecked(settings_.include_temporary);
  system_->setChecked(settings_.include_system);
  return group;
}

QGroupBox* CScanProperty::NewSignalsGroup() {
  auto* all_signals = Named(new QRadioButton("Все сигналы"), "all_signals");
  filter_duration_ = Named(new QRadioButton("Сигналы заданной длительности (c)"), "filter_duration");
  min_duration_ = Named(new QLineEdit(QString::number(settings_.min_duration_s)), "min_duration");
  max_duration_ = Named(new QLineEdit(QString::number(settings_.max_duration_s)), "max_duration");

  auto* group = new QGroupBox("Параметры сигналов");
  auto* column = new QVBoxLayout(group);
  column->addWidget(all_signals);
  AddChoice(*column, filter_duration_, QBoxLayout::LeftToRight,
            {new QLabel("Min"), min_duration_, new QLabel("Max"), max_duration_});
  (settings_.filter_duration ? filter_duration_ : all_signals)->setChecked(true);
  return group;
}

void CScanProperty::ChooseFolder() {
  const QString start = folder_->text();
  CFolderDialog chooser(start.isEmpty() ? ChosenFolder({}) : start, this);
  if (chooser.exec() == Accepted) folder_->setText(formats::WithSlash(chooser.selectedFiles().value(0)));
}

void CScanProperty::accept() {
  const std::optional<int> min_s = ReadDuration(*min_duration_);
  const std::optional<int> max_s = min_s ? ReadDuration(*max_duration_) : std::nullopt;
  if (!max_s) return;
  const QString folder = folder_->text();
  if (!platform::WriteField(settings_.folder, folder.isEmpty() ? folder : formats::WithSlash(folder))) {
    return Refuse(*folder_, "Слишком длинный путь к папке.");
  }
  settings_.scan_all = scan_all_->isChecked();
  settings_.include_temporary = temporary_->isChecked();
  settings_.include_system = system_->isChecked();
  settings_.filter_duration = filter_duration_->isChecked();
  settings_.min_duration_s = *min_s;
  settings_.max_duration_s = *max_s;
  QDialog::accept();
}

std::optional<int> CScanProperty::ReadDuration(QLineEdit& edit) {
  const double seconds = frame::TypedNumber(edit).value_or(-1);
  const bool is_whole = seconds == std::trunc(seconds);
  if (is_whole && seconds >= 0 && seconds <= kLongestDurationSeconds) return static_cast<int>(seconds);
  Refuse(edit, QString("Введите целое число от 0 до %1.").arg(kLongestDurationSeconds));
  return std::nullopt;
}

void CScanProperty::Refuse(QLineEdit& edit, const QString& reason) {
  QMessageBox::warning(this, windowTitle(), reason);
  edit.setFocus();
  edit.selectAll();
}

}  // namespace qelora::sigsweep
