// The main window's controls, and when they may be used.

#include <QGridLayout>
#include <QStyle>

#include "frame/open_path.h"
#include "qxadc/device_type.h"
#include "registration/autolog/windows/main_dialog.h"

namespace qelora::autolog {

template <typename Action>
QPushButton* CAutologDlg::NewButton(const QString& name, const QString& text, const QString& tip, Action action) {
  auto* button = new QPushButton(text);
  button->setObjectName(name);
  button->setToolTip(tip);
  connect(button, &QPushButton::clicked, this, action);
  locked_controls_ << button;
  return button;
}

void CAutologDlg::LayOut() {
  FillComputerSide();
  FillCardSide();
  download_ = NewButton("download", {}, "Копировать с регистратора на ПК", &CAutologDlg::StartCardDownload);
  download_->setIcon(style()->standardIcon(QStyle::SP_ArrowLeft));
  upload_ = NewButton("upload", {}, "Копировать с ПК на регистратор", [this] { StartCardUpload(SelectedPcFiles()); });
  upload_->setIcon(style()->standardIcon(QStyle::SP_ArrowRight));
  auto* arrows = new QVBoxLayout;
  arrows->addStretch();
  arrows->addWidget(download_);
  arrows->addWidget(upload_);
  arrows->addStretch();
  auto* exit = new QPushButton("Выход");
  connect(exit, &QPushButton::clicked, this, &QDialog::reject);

  auto* grid = new QGridLayout(this);
  grid->addWidget(computer_, 0, 0, 2, 1);
  grid->addLayout(arrows, 1, 1);
  grid->addWidget(NewRecorderBox(), 0, 2);
  grid->addWidget(card_, 1, 2);
  grid->addWidget(exit, 2, 2, Qt::AlignRight);
  grid->setRowStretch(1, 1);
  for (QPushButton* button : findChildren<QPushButton*>()) button->setAutoDefault(false);
  for (FileSide* side : {computer_, card_}) {
    locked_controls_ << &side->List() << &side->DeleteButton();
    connect(&side->List(), &QListWidget::itemSelectionChanged, this, [this, side] { TurnTo(side); });
    connect(&side->List(), &QListWidget::itemPressed, this, [this, side] { TurnTo(side); });
  }
  // With room for the bars of a transfer, so that the window does not grow when one begins.
  SetTransfer(Transfer::kDownload);
  resize(sizeHint());
  SetTransfer(Transfer::kNone);
}

QGroupBox* CAutologDlg::NewRecorderBox() {
  devices_->setObjectName("devices");
  locked_controls_ << devices_;
  connect(devices_, &QComboBox::currentIndexChanged, this, [this](int index) { ChooseDevice(index); });
  sensors_ = NewButton("sensors_button", "Датчики", {}, &CAutologDlg::EditSensors);
  auto* set_clock =
      NewButton("set_clock", {}, "Синхронизация часов регистратора с часами ПК", [this] { SetRecorderClocks(); });
  set_clock->setIcon(style()->standardIcon(QStyle::SP_BrowserReload));
  date_->setDisplayFormat("dd.MM.yyyy");
  time_->setDisplayFormat("HH:mm:ss");
  for (QDateTimeEdit* picker : std::initializer_list<QDateTimeEdit*>{date_, time_}) {
    picker->setReadOnly(true);
    picker->setFocusPolicy(Qt::NoFocus);
    picker->setButtonSymbols(QDateTimeEdit::NoButtons);
    picker->setAlignment(Qt::AlignCenter);
  }
  ShowClock(QDateTime::currentDateTime());

  auto* box = new QGroupBox("Регистратор");
  auto* grid = new QGridLayout(box);
  grid->addWidget(new QLabel("Модуль регистратора"), 0, 0);
  grid->addWidget(devices_, 0, 1, 1, 2);
  grid->addWidget(sensors_label_, 1, 0);
  grid->addWidget(sensors_, 1, 1, 1, 2);
  grid->addWidget(date_, 2, 0);
  grid->addWidget(time_, 2, 1);
  grid->addWidget(set_clock, 2, 2);
  grid->addWidget(NewButton("parameters", "Параметры регистрации", "Настройка параметров регистратора",
                            &CAutologDlg::EditParameters),
                  3, 0, 1, 3);
  grid->setColumnStretch(1, 1);
  return box;
}

void CAutologDlg::FillComputerSide() {
  folder_->setObjectName("folder");
  auto* browse = NewButton("browse", {}, "Поиск директории", &CAutologDlg::BrowseForFolder);
  browse->setIcon(style()->standardIcon(QStyle::SP_DirOpenIcon));
  browse->setCursor(Qt::PointingHandCursor);
  auto* path = new QHBoxLayout;
  path->addWidget(folder_, 1);
  path->addWidget(browse);
  computer_->Head().addLayout(path);
  computer_->Head().addWidget(
      NewButton("next_folder", "Создать следующую директорию", {}, &CAutologDlg::OpenNextFolder));
  computer_->Head().addWidget(
      NewButton("explore", "Перейти в директорию", {}, [this] { frame::OpenPath(this, folder_->Folder()); }));
  connect(&computer_->DeleteButton(), &QPushButton::clicked, this, &CAutologDlg::DeleteSelectedPcFiles);
}

void CAutologDlg::FillCardSide() {
  usage_bar_->setObjectName("usage");
  format_bar_->SetCaption("Идет форматирование Флэш...");
  format_bar_->setRange(0, 0);
  card_->Head().addWidget(usage_bar_);
  card_->Head().addWidget(format_bar_);
  format_bar_->hide();
  format_ = NewButton("format", "Форматировать диск", "Форматировать карту памяти регистратора",
                      &CAutologDlg::StartCardFormat);
  card_->Buttons().addWidget(format_);
  card_->Buttons().addWidget(
      NewButton("refresh", "Обновить", "Обзор содержимого папок ПК и регистратора", &CAutologDlg::RefreshLists));
  connect(&card_->DeleteButton(), &QPushButton::clicked, this, &CAutologDlg::DeleteSelectedCardFiles);
}

void CAutologDlg::TurnTo(FileSide* side) {
  active_side_ = side;
  (side == card_ ? computer_ : card_)->Select(-1);
  EnableControls();
}

void CAutologDlg::EnableControls() {
  const bool is_nerva = Chosen().type == qxadc::kTypeNerva;
  sensors_label_->setVisible(is_nerva);
  sensors_->setVisible(is_nerva);
  const QHash<QWidget*, bool> conditions = {
      {download_, active_side_ != computer_},
      {&card_->DeleteButton(), active_side_ != computer_},
      {upload_, active_side_ != card_},
      {&computer_->DeleteButton(), active_side_ == computer_},
      {&card_->List(), is_nerva || listing_.IsConfigured()},
      {format_, listing_.capacity_kb != 0 || listing_.status == qxadc::CardStatus::kUnformatted}};
  for (QWidget* control : std::as_const(locked_controls_)) {
    control->setEnabled(locks_ == 0 && !recorders_.empty() && conditions.value(control, true));
  }
}

}  // namespace qelora::autolog
