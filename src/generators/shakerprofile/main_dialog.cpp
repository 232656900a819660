#include "generators/shakerprofile/main_dialog.h"

#include <QBoxLayout>
#include <QFile>
#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QMenuBar>
#include <QPushButton>
#include <QScrollBar>
#include <QStyle>

#include "activex/common/number_entry.h"
#include "frame/controls.h"
#include "frame/entry_guard.h"
#include "frame/help_key.h"
#include "frame/message_box.h"
#include "generators/common/control/templates.h"
#include "platform/numbers.h"
#include "platform/save_failure.h"
#include "server/pathctl/suite_files.h"

namespace qelora::shakerprofile {
namespace {

using shaker::kShakerNumbers;
using shaker::SHAKERINFO;

/// The fields, and the list's columns, are the numbers and then these.
constexpr int kOrientation = kShakerNumbers.size();
constexpr int kName = kOrientation + 1;

constexpr struct {
  const char* label;
  const char* name;
} kFields[] = {{"Максимальное перемещение, (+) мм", "displacement_up"},
               {"Минимальное перемещение, (-) мм", "displacement_down"},
               {"Максимальная скорость,       м/с", "velocity"},
               {"Максимальное ускорение,      g", "acceleration"},
               {"Минимальная частота,       Гц", "min_frequency"},
               {"Максимальная частота,       Гц", "max_frequency"},
               {"Максимальное напряжение,       В", "voltage"},
               {"Ориентация в пространстве (гор./верт.)", "orientation"},
               {"Название виброустановки", "name"}};

constexpr char kVertical[] = "Вертикальный";

QString FieldText(const SHAKERINFO& shaker, int field) {
  if (field < kOrientation) return shaker::ShakerNumberText(shaker.*kShakerNumbers[field]);
  return field == kOrientation ? shaker.orientation : shaker.name;
}

/// A text that is no number leaves a number's field as it is.
void SetField(SHAKERINFO& shaker, int field, const QString& text) {
  if (field >= kOrientation) {
    (field == kOrientation ? shaker.orientation : shaker.name) = text;
  } else if (const std::optional<double> number = platform::ParseNumber(text)) {
    shaker.*kShakerNumbers[field] = static_cast<float>(*number);
  }
}

/// The user's file or, until there is one, the template.
QString PathToRead(const QString& name) {
  const QString own = pathctl::ConfigPath(name);
  return QFile::exists(own) ? own : shaker::TemplatePath(name);
}

}  // namespace

CShakerprofileDlg::CShakerprofileDlg() : list_(frame::Named(new frame::CListCtrlEx, "catalogue")) {
  using Editor = frame::CListCtrlEx::Editor;
  setWindowTitle("shakerprofile");
  frame::EntryGuard::HoldWindow(*this);
  list_->setColumnCount(std::size(kFields));
  list_->horizontalHeader()->hide();
  list_->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
  list_->SetOptions({.edits_on_double_click = true, .rows_down_after_edit = 0});
  for (int column = 0; column < kOrientation; ++column) list_->SetColumnEditor(column, Editor::kNumber);
  list_->SetColumnEditor(kName, Editor::kText);
  connect(list_, &frame::CListCtrlEx::CellEdited, this, &CShakerprofileDlg::OnCellChanged);
  connect(list_, &QTableWidget::cellDoubleClicked, this, [this](int row, int column) {
    if (column == kOrientation) ChooseOrientation(row);
  });

  auto* layout = new QVBoxLayout(this);
  layout->addLayout(BuildFields());
  layout->addWidget(list_, 1);
  layout->addLayout(BuildCommands());
  resize(sizeHint().width(), 460);

  saved_ = shaker::ReadCurrentShaker(PathToRead(shaker::kShakerFile));
  ShowCurrentShaker(saved_);
  catalogue_ = saved_catalogue_ = shaker::ReadShakerCatalogue(PathToRead(shaker::kCatalogueFile));
  list_->setRowCount(static_cast<int>(catalogue_.size()));
  for (int row = 0; row < list_->rowCount(); ++row) ShowRow(row);
}

void CShakerprofileDlg::reject() {
  if (frame::RefuseEntry()) return;
  list_->EndEdit();
  if (IsAllSaved()) return QDialog::reject();
  QMessageBox* question = frame::NewMessageBox(QMessageBox::Question, this, "Сохранить изменения?");
  question->setStandardButtons(QMessageBox::Save | QMessageBox::Discard | QMessageBox::Cancel);
  connect(question, &QMessageBox::finished, this, [this](int answer) {
    if (answer == QMessageBox::Save) {
      if (!IsShakerSaved()) OnSaveShaker();
      if (catalogue_ != saved_catalogue_) OnSaveCatalogue();
    }
    if (answer == QMessageBox::Discard || IsAllSaved()) QDialog::reject();
  });
  question->open();
}

/// Each field stands above its column of the list, so that the labels serve both.
QLayout* CShakerprofileDlg::BuildFields() {
  const int width = fontMetrics().horizontalAdvance("Максимальное") + 16;
  auto* grid = new QGridLayout;
  grid->setHorizontalSpacing(0);
  grid->setContentsMargins(list_->frameWidth(), 0, list_->frameWidth() + list_->verticalScrollBar()->sizeHint().width(),
                           0);
  for (int field = 0; const auto& [text, name] : kFields) {
    auto* label = new QLabel(QString(text).simplified());
    label->setWordWrap(true);
    label->setAlignment(Qt::AlignCenter);
    label->setMinimumHeight(label->heightForWidth(width));
    auto* edit = frame::Named(new QLineEdit, name);
    field >= kOrientation ? edit->setMaxLength(shaker::kLongestShakerText) : activex::RestrictToNumber(edit);
    for (QWidget* widget : std::initializer_list<QWidget*>{label, edit}) {
      field == kName ? widget->setMinimumWidth(width * 3 / 2) : widget->setFixedWidth(width);
    }
    list_->setColumnWidth(field, width);
    grid->addWidget(label, 0, field);
    grid->addWidget(edit, 1, field++);
    fields_.push_back(edit);
  }
  return grid;
}

QLayout* CShakerprofileDlg::BuildCommands() {
  auto* menus = new QMenuBar;
  layout()->setMenuBar(menus);
  QMenu* file = menus->addMenu("Файл");
  QMenu* rows = menus->addMenu("Строка");
  menus->addMenu("Справка")->addAction("Документация", this, [this] { frame::PressHelpKey(*this); });

  auto* buttons = new QHBoxLayout;
  const auto add = [&](const QString& text, QMenu* menu, auto command) {
    const auto act = [this, command] {
      if (frame::RefuseEntry()) return;
      list_->EndEdit();
      (this->*command)();
    };
    auto* button = new QPushButton(text);
    button->setAutoDefault(false);
    connect(button, &QPushButton::clicked, this, act);
    buttons->addWidget(button);
    if (menu) menu->addAction(text, this, act);
    return button;
  };
  add("Добавить строку", rows, &CShakerprofileDlg::OnAddRow)
      ->setIcon(style()->standardIcon(QStyle::SP_FileDialogNewFolder));
  add("Удалить строку", rows, &CShakerprofileDlg::OnDeleteRow)->setIcon(style()->standardIcon(QStyle::SP_TrashIcon));
  add("Выбрать стенд", nullptr, &CShakerprofileDlg::OnSelectShaker);
  buttons->addStretch();
  add("Сохранить параметры стенда", file, &CShakerprofileDlg::OnSaveShaker);
  add("Сохранить базу стендов", file, &CShakerprofileDlg::OnSaveCatalogue);
  file->addSeparator();
  file->addAction("Печать")->setEnabled(false);
  file->addSeparator();
  add("Выход", file, &CShakerprofileDlg::reject);
  return buttons;
}

void CShakerprofileDlg::ShowCurrentShaker(const SHAKERINFO& shaker) {
  current_ = shaker;
  for (int field = 0; field <= kName; ++field) fields_[field]->setText(FieldText(shaker, field));
}

void CShakerprofileDlg::ShowRow(int row) {
  for (int column = 0; column <= kName; ++column) list_->SetText(row, column, FieldText(catalogue_[row], column));
}

int CShakerprofileDlg::SelectedRow() const {
  return list_->selectionModel()->selectedRows().value(0).row();
}

void CShakerprofileDlg::OnSaveShaker() {
  SHAKERINFO current = current_;
  for (int field = 0; field <= kName; ++field) SetField(current, field, fields_[field]->text());
  shaker::ClampShaker(current);
  ShowCurrentShaker(current);
  const QString path = pathctl::ConfigPath(shaker::kShakerFile);
  if (!shaker::WriteCurrentShaker(path, current)) return ReportFailedSave(path);
  saved_ = current;
}

void CShakerprofileDlg::OnSaveCatalogue() {
  for (int row = 0; row < list_->rowCount(); ++row) {
    shaker::ClampShaker(catalogue_[row]);
    ShowRow(row);
  }
  const QString path = pathctl::ConfigPath(shaker::kCatalogueFile);
  if (!shaker::WriteShakerCatalogue(path, catalogue_)) return ReportFailedSave(path);
  saved_catalogue_ = catalogue_;
}

void CShakerprofileDlg::OnAddRow() {
  if (catalogue_.size() == shaker::kMostShakers) return;
  shaker::SetDefaultShaker(catalogue_.emplace_back());
  catalogue_.back().orientation = kVertical;
  ShowRow(list_->AppendRow({}));
  list_->scrollToBottom();
}

void CShakerprofileDlg::OnDeleteRow() {
  const int row = SelectedRow();
  if (row < 0) return;
  catalogue_.erase(catalogue_.begin() + row);
  list_->removeRow(row);
  list_->clearSelection();
}

void CShakerprofileDlg::OnSelectShaker() {
  if (const int row = SelectedRow(); row >= 0) ShowCurrentShaker(catalogue_[row]);
}

void CShakerprofileDlg::OnCellChanged(int row, int column) {
  SetField(catalogue_[row], column, list_->Text(row, column));
  shaker::ClampShaker(catalogue_[row]);
  ShowRow(row);
}

void CShakerprofileDlg::ChooseOrientation(int row) {
  auto* menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  for (const auto& [entry, word] : {std::pair(kVertical, "Верт."), std::pair("Горизонтальный", "Гориз.")}) {
    menu->addAction(entry, this, [this, row, word = word] {
      list_->SetText(row, kOrientation, word);
      OnCellChanged(row, kOrientation);
    });
  }
  menu->popup(QCursor::pos());
}

bool CShakerprofileDlg::IsShakerSaved() const {
  for (int field = 0; field <= kName; ++field) {
    if (fields_[field]->text() != FieldText(saved_, field)) return false;
  }
  return true;
}

void CShakerprofileDlg::ReportFailedSave(const QString& path) {
  frame::NewMessageBox(QMessageBox::Critical, this, platform::SaveFailure(path))->open();
}

}  // namespace qelora::shakerprofile
